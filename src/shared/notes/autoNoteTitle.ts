// Whether, and with what, the application names a recording. A title that the user typed is never touched.
import type { NoteItem } from '../bridge/noteRecords.ts';
import { parseDbTimestamp } from '../storage/dbTimestamp.ts';
import { isRegenerableNoteTitle } from '../storage/regenerableNoteTitle.ts';
import type { Translate } from '../translate.ts';

type Titled = { title: string | null; auto_title?: string | null };

export interface AutoTitleSources {
  /** In the interface language. */
  placeholders: readonly string[];
  /** Null also when the linked event cannot be read. */
  calendarTitle: string | null;
  /** Empty when no model can answer. */
  generate(transcriptText: string): Promise<string>;
  fallback(): string;
  /** The user has seen a name that stays. */
  isNamed?: boolean;
}

const PLACEHOLDER_KEYS = [
  'notes.list.untitledNote',
  'notes.list.newNote',
  'notes.sidebar.newNote',
  'notes.list.newMeeting',
  'notes.list.untitled',
];

export const placeholderTitles = (t: Translate): string[] => PLACEHOLDER_KEYS.map((key) => t(key));

export const isPlaceholderTitle = (title: string | null, placeholders: readonly string[]): boolean =>
  isRegenerableNoteTitle(title, placeholders);

export function isAppOwnedTitle(
  { title, auto_title }: Titled,
  placeholders: readonly string[],
  calendarTitle: string | null = null,
): boolean {
  return isRegenerableNoteTitle(title, placeholders, calendarTitle) || auto_title?.trim() === title?.trim();
}

/** What a recording is called that nothing else names. `startedAt` is when it began, in epoch milliseconds. */
export function dateTitle(
  { note_type, created_at }: Pick<NoteItem, 'note_type' | 'created_at'>,
  startedAt: number | null | undefined,
  translate: Translate,
  locale?: string,
): string {
  const kind = translate(note_type === 'meeting' ? 'notes.kind.meeting' : 'notes.kind.note');
  const date = formatFallbackTitleDate(recordingDate(startedAt, created_at), locale);
  return date && translate('notes.autoTitle.fallback', { kind, date });
}

/** Whatever else the user has seen is the name by which he looks for the note. */
export function isNameless(title: string | null, placeholders: readonly string[], date: string): boolean {
  const withoutFigures = (text: string | null) => text?.replace(/\p{Nd}+/gu, '').trim();
  return isPlaceholderTitle(title, placeholders) || withoutFigures(title) === withoutFigures(date);
}

/** Older notes hold their transcript as plain text. */
export function transcriptTextForTitle(transcript: string | null | undefined): string {
  const text = transcript?.trim() ?? '';
  if (!text.startsWith('[')) return text;
  try {
    const segments: Array<{ text?: unknown } | null> = JSON.parse(text);
    const lines = segments.map((segment) => (typeof segment?.text === 'string' ? segment.text.trim() : ''));
    return lines.filter(Boolean).join('\n');
  } catch {
    return text;
  }
}

/** The title to write, or null to leave the note alone. */
export async function resolveAutoTitle(
  note: Titled & Pick<NoteItem, 'transcript' | 'calendar_event_id'>,
  { placeholders, calendarTitle, generate, fallback, isNamed = false }: AutoTitleSources,
): Promise<string | null> {
  const eventTitle = calendarTitle?.trim() || null;
  const text = transcriptTextForTitle(note.transcript);
  if (!text || isNamed || !isAppOwnedTitle(note, placeholders, eventTitle)) return null;
  let title = eventTitle ?? (note.calendar_event_id ? '' : (await generate(text).catch(() => '')).trim());
  // A title generated earlier is better than a date
  if (!title && isPlaceholderTitle(note.title, placeholders)) title = fallback().trim();
  const standsAlready = title === note.title?.trim() && title === note.auto_title;
  return title && !standsAlready ? title : null;
}

function formatFallbackTitleDate(date: Date, locale?: string): string {
  if (Number.isNaN(date.getTime())) return '';
  const day = { weekday: 'short', day: 'numeric', month: 'short' } as const;
  try {
    return date.toLocaleString(locale, { ...day, hour: 'numeric', minute: '2-digit' });
  } catch {
    return date.toLocaleString();
  }
}

/** An invalid date when neither says when the recording began. */
const recordingDate = (startedAt: number | null | undefined, createdAt: string): Date =>
  Number.isFinite(startedAt)
    ? new Date(Number(startedAt))
    : (parseDbTimestamp(createdAt) ?? new Date(Number.NaN));
