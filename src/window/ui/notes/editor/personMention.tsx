import { Plugin } from '@tiptap/pm/state';
import { type NodeViewProps, NodeViewWrapper, ReactNodeViewRenderer } from '@tiptap/react';
import { Suggestion } from '@tiptap/suggestion';
import type { MentionPerson } from '../../../../shared/notes/mentionMarkdown.ts';
import { Mention } from '../../../notes/markdown/noteSchema.ts';
import { PersonAvatar } from '../../kit/PersonAvatar.tsx';
import { createMentionSuggestions, mentionSuggestionItems } from './mentionSuggestions.ts';

const MentionChip = ({ node: { attrs } }: NodeViewProps) => (
  <NodeViewWrapper as="span" className="note-mention" title={attrs.email ?? undefined}>
    <PersonAvatar email={attrs.email} displayName={attrs.label} size={13} />
    {attrs.label}
  </NodeViewWrapper>
);

/** Stored mentions always show as chips; new ones are offered only where there are `people` to ask for. */
export function createPersonMention(people: (() => readonly MentionPerson[]) | undefined) {
  const suggestions = createMentionSuggestions();
  const extension = Mention.extend({
    // Enter chooses a person before it can begin a new line or item
    priority: 110,
    addNodeView: () => ReactNodeViewRenderer(MentionChip),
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
          editor
            .chain()
            .focus()
            .insertContentAt(range, [mention, { type: 'text', text: ' ' }])
            .run();
        },
      });
      return [keys, offers];
    },
  });
  return { extension, suggestions };
}
