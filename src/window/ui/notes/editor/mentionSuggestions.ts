import type { SuggestionOptions, SuggestionProps } from '@tiptap/suggestion';
import { createStore } from 'zustand';
import type { MentionPerson } from '../../../../shared/notes/mentionMarkdown.ts';

const MOST_SUGGESTIONS = 6;

type Offer = Pick<SuggestionProps<MentionPerson, MentionPerson>, 'items' | 'command' | 'clientRect'>;

export function mentionSuggestionItems(people: readonly MentionPerson[], query: string): MentionPerson[] {
  const matches = (text: string | null) => text?.toLowerCase().includes(query.toLowerCase());
  return people.filter(({ name, email }) => matches(name) || matches(email)).slice(0, MOST_SUGGESTIONS);
}

/** Whom "@" offers at this moment, and what the keys do about it. */
export function createMentionSuggestions() {
  const store = createStore<{ offer: Offer | null; highlighted: number }>(() => ({
    offer: null,
    highlighted: 0,
  }));
  const show = (offer: Offer | null) => store.setState({ offer, highlighted: 0 });

  /** Answers whether the key was used. */
  function press(key: string): boolean {
    const { offer, highlighted } = store.getState();
    const chosen = offer?.items[highlighted];
    if (!offer || !chosen) return false;
    const step = key === 'ArrowDown' ? 1 : key === 'ArrowUp' ? -1 : 0;
    if (step !== 0)
      store.setState({ highlighted: (highlighted + step + offer.items.length) % offer.items.length });
    else if (key === 'Enter' || key === 'Tab') offer.command(chosen);
    else if (key === 'Escape') show(null);
    else return false;
    return true;
  }

  const render: SuggestionOptions<MentionPerson, MentionPerson>['render'] = () => ({
    onStart: show,
    onUpdate: show,
    onExit: () => show(null),
  });
  return { store, press, render };
}

export type MentionSuggestions = ReturnType<typeof createMentionSuggestions>;
