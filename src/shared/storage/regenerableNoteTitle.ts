import { textOf } from '../looseJson.ts';

/** What a new note is called in each language. It keeps that when the user changes to another one. */
export const UNNAMED_NOTES: readonly string[] = [
  'Untitled Note',
  'ملاحظة بلا عنوان',
  'Nota sin título',
  'Note sans titre',
  'Notiz ohne Titel',
  'Nota sem título',
  'Nota senza titolo',
  'Заметка без названия',
  '無題のノート',
  '无标题笔记',
  '未命名筆記',
];
export const UNNAMED_MEETINGS: readonly string[] = [
  'New meeting',
  'اجتماع جديد',
  'Nueva reunión',
  'Nouvelle réunion',
  'Neues Meeting',
  'Nova reunião',
  'Nuova riunione',
  'Новая встреча',
  '新規会議',
  '新会议',
  '新會議',
];

/** These count in every language; the windows add their own. */
const BUILTIN_PLACEHOLDERS = [...UNNAMED_NOTES, ...UNNAMED_MEETINGS, 'Untitled', 'New note'];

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
