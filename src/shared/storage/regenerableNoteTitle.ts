import { textOf } from '../looseJson.ts';

/** These count in every language; the windows add their own. */
const BUILTIN_PLACEHOLDERS = ['untitled note', 'untitled', 'new note', 'new meeting'];

const plain = (title: unknown): string => textOf(title).trim();

/**
 * Whether the application may find a title for the note: only while it bears none of the user's own, but a placeholder
 * or the name of its calendar event.
 */
export function isRegenerableNoteTitle(
  title: unknown,
  placeholders: readonly string[] = [],
  calendarEventName: string | null = null,
): boolean {
  const shown = plain(title);
  if (!shown || shown === plain(calendarEventName)) return true;
  return [...BUILTIN_PLACEHOLDERS, ...placeholders].some(
    (placeholder) => plain(placeholder).toLowerCase() === shown.toLowerCase(),
  );
}
