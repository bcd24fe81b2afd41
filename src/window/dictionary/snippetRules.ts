import type { Snippet } from '../../shared/bridge/dictionary.ts';

export const LONGEST_TRIGGER = 80;

export const trimSnippet = ({ trigger, replacement }: Snippet): Snippet => ({
  trigger: trigger.trim(),
  replacement: replacement.trim(),
});

/** Letter case makes no difference. A snippet that is being edited never clashes with its `formerTrigger`. */
export function clashes(snippets: readonly Snippet[], trigger: string, formerTrigger?: string): boolean {
  const wanted = trigger.trim().toLowerCase();
  return (
    wanted !== formerTrigger?.toLowerCase() &&
    snippets.some((other) => other.trigger.toLowerCase() === wanted)
  );
}

export function canSaveSnippet(
  snippets: readonly Snippet[],
  draft: Snippet,
  formerTrigger?: string,
): boolean {
  const { trigger, replacement } = trimSnippet(draft);
  return trigger !== '' && replacement !== '' && !clashes(snippets, trigger, formerTrigger);
}

/** Another window may have removed it while it was edited. The edit stays all the same. */
export function replaceSnippet(
  snippets: readonly Snippet[],
  formerTrigger: string,
  edited: Snippet,
): Snippet[] {
  const place = snippets.findIndex(({ trigger }) => trigger === formerTrigger);
  return place < 0 ? [...snippets, edited] : snippets.with(place, edited);
}

/** Where it stood before. A new one that took its trigger meanwhile stays. */
export const withSnippetBack = (snippets: readonly Snippet[], removed: Snippet, place: number): Snippet[] =>
  clashes(snippets, removed.trigger) ? [...snippets] : snippets.toSpliced(place, 0, removed);

export function snippetsMatching(snippets: readonly Snippet[], typed: string): Snippet[] {
  const wanted = typed.trim().toLowerCase();
  return snippets.filter(({ trigger, replacement }) =>
    [trigger, replacement].some((text) => text.toLowerCase().includes(wanted)),
  );
}
