import { Plugin } from '@tiptap/pm/state';
import type { NodeView } from '@tiptap/pm/view';
import { Suggestion } from '@tiptap/suggestion';
import { createRoot } from 'react-dom/client';
import type { MentionPerson } from '../../../../shared/notes/mentionMarkdown.ts';
import { giveBlank } from '../../../notes/markdown/givenBlank.ts';
import { Mention } from '../../../notes/markdown/noteSchema.ts';
import { PersonAvatar } from '../../kit/PersonAvatar.tsx';
import { createMentionSuggestions, mentionSuggestionItems } from './mentionSuggestions.ts';

/** A page of its own in the text: one that belonged to the page around it would have every text drawn twice. */
function createChip({ email, label }: Record<string, string | null>): NodeView {
  const dom = document.createElement('span');
  dom.className = 'note-mention';
  dom.title = email ?? '';
  const root = createRoot(dom);
  root.render(
    <>
      <PersonAvatar email={email ?? null} displayName={label ?? null} size={13} />
      {label}
    </>,
  );
  // The text may go while the page around it is being drawn
  return { dom, destroy: () => queueMicrotask(() => root.unmount()) };
}

/** Stored mentions always show as chips; new ones are offered only where there are `people` to ask for. */
export function createPersonMention(people: (() => readonly MentionPerson[]) | undefined) {
  const suggestions = createMentionSuggestions();
  const extension = Mention.extend({
    // Enter chooses a person before it can begin a new line or item
    priority: 110,
    addNodeView:
      () =>
      ({ node }) =>
        createChip(node.attrs),
    addProseMirrorPlugins() {
      if (!people) return [];
      const keys = new Plugin({ props: { handleKeyDown: (_view, { key }) => suggestions.press(key) } });
      const offers = Suggestion<MentionPerson, MentionPerson>({
        editor: this.editor,
        char: '@',
        items: ({ query }) => mentionSuggestionItems(people(), query),
        render: suggestions.render,
        command({ editor, range, props: { name, email } }) {
          const mention = { type: 'mention', attrs: { label: name, email } };
          const { doc } = editor.state;
          // One that stands there already is enough
          const isBlankBehind = doc.resolve(range.to).nodeAfter?.text?.startsWith(' ');
          const place = { from: range.from, to: range.to + (isBlankBehind ? 1 : 0) };
          editor
            .chain()
            .focus()
            .insertContentAt(place, [mention, { type: 'text', text: ' ' }])
            .run();
          giveBlank(editor.view);
        },
      });
      return [keys, offers];
    },
  });
  return { extension, suggestions };
}
