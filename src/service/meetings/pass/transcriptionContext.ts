import { attempt } from '../../../shared/attempt.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { SpeakerMapping, SpeakerProfile } from '../../../shared/bridge/speakerRecords.ts';
import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import { parseAttendeeList } from '../../../shared/calendar/attendees.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';

// A hint pulls a speech model towards its words, so every entry comes from a real source and the list stays short.

export const MAX_CONTEXT_CHARS = 400;
const MAX_TITLE_CHARS = 100;
const MAX_NAME_CHARS = 60;

const MAILBOX_WORDS: ReadonlySet<string> = new Set(
  (
    'admin billing calendar contact events hello help hr info mail no noreply notifications office reply sales ' +
    'schedule support team'
  ).split(' '),
);
const OWN_SPEAKER_LABEL = /^(?:you|me|(?:(?:remote|room|speaker|unknown)[\s_-]*)+\d*)$/i;
const TIME_OF_DAY = /\d:\d{2}/;

type HintedNote = Partial<
  Pick<NoteItem, 'title' | 'auto_title' | 'calendar_event_id' | 'source_file' | 'participants'>
>;

export interface ContextSources {
  note: HintedNote;
  event?: { summary: string | null } | null;
  mappings?: ReadonlyArray<Pick<SpeakerMapping, 'speaker_id' | 'display_name'>>;
  profiles?: ReadonlyArray<Pick<SpeakerProfile, 'display_name' | 'email'>>;
  dictionary?: readonly string[];
  maxChars?: number;
}

export interface TranscriptionContext {
  text: string | null;
  title: string | null;
  names: string[];
  terms: string[];
}

const clean = (value: unknown): string =>
  typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : '';

/** Null for what is no name, such as an address or one of the application's own labels. */
export function personName(value: unknown): string | null {
  const name = clean(value);
  if (name.length > MAX_NAME_CHARS || name.includes('@') || !/\p{L}/u.test(name)) return null;
  return OWN_SPEAKER_LABEL.test(name) ? null : name.replace(/^([^\s,]+), ?([^,]+)$/, '$2 $1');
}

/** "First Last" from first.last@…; a single word could be anyone. */
export function nameFromEmail(address: unknown): string | null {
  const [mailbox = '', domain] = clean(address).toLowerCase().split('@');
  const pieces = mailbox.split(/[._-]+/).filter(Boolean);
  const isName = pieces.every((piece) => /^\p{L}+$/u.test(piece) && !MAILBOX_WORDS.has(piece));
  if (domain === undefined || !isName || pieces.filter(({ length }) => length > 1).length < 2) return null;
  return pieces.map((piece) => piece.replace(/^./u, (first) => first.toUpperCase())).join(' ');
}

/** A title that the application wrote from the transcript could repeat a mishearing. */
function meetingTitle({ note, event }: ContextSources): string | null {
  const [summary, title, automatic] = [clean(event?.summary), clean(note.title), clean(note.auto_title)];
  if (summary) return summary;
  const isImported = note.source_file?.startsWith('macwhisper:');
  const isFromPeople = note.calendar_event_id || isImported || (automatic && title !== automatic);
  return title && isFromPeople && !TIME_OF_DAY.test(title) ? title : null;
}

function cutTitle(title: string): string {
  if (title.length <= MAX_TITLE_CHARS) return title;
  const lastSpace = title.lastIndexOf(' ', MAX_TITLE_CHARS - 1);
  return title.slice(0, lastSpace > 0 ? lastSpace : MAX_TITLE_CHARS);
}

function namesOf({ note, mappings = [], profiles = [] }: ContextSources): Array<string | null> {
  const savedName = (email: string | null) =>
    profiles
      .filter((profile) => email?.includes('@') && normalizeEmail(profile.email) === email)
      .map((profile) => personName(profile.display_name))
      .find(Boolean);
  const confirmed = mappings
    .toSorted((a, b) => a.speaker_id.localeCompare(b.speaker_id, 'en', { numeric: true }))
    .map((mapping) => personName(mapping.display_name));
  const invited = parseAttendeeList(note.participants).map(
    ({ displayName, email }) =>
      personName(displayName) ?? savedName(normalizeEmail(email)) ?? nameFromEmail(email),
  );
  return [...confirmed, ...invited];
}

/** Too long a hint loses its least specific entries: terms first, then names; never the title. */
export function buildTranscriptionContext(sources: ContextSources): TranscriptionContext {
  const { dictionary = [], maxChars = MAX_CONTEXT_CHARS } = sources;
  const wholeTitle = meetingTitle(sources);
  const taken = new Set([wholeTitle?.toLowerCase()]);
  const isNew = (value: string | null): value is string =>
    !!value && !taken.has(value.toLowerCase()) && !!taken.add(value.toLowerCase());
  const title = wholeTitle && cutTitle(wholeTitle);
  const names = namesOf(sources).filter(isNew);
  // Each entry takes three characters at least, so no more of them could ever fit.
  const terms = dictionary
    .map(clean)
    .filter((term) => term.length <= MAX_NAME_CHARS && isNew(term))
    .slice(0, maxChars);
  const text = () =>
    [title, names.join(', '), terms.join(', ')].flatMap((group) => (group ? `${group}.` : [])).join(' ');
  while (text().length > maxChars && names.length + terms.length > 0)
    (terms.length > 0 ? terms : names).pop();
  return { text: text() || null, title, names, terms };
}

/** The names and terms that a meeting is likely to hold. What cannot be read is left out. */
export function transcriptionContextFor(database: DatabaseManager, note: NoteItem | null): string | null {
  if (!note) return null;
  return buildTranscriptionContext({
    note,
    event: note.calendar_event_id ? database.calendars.getCalendarEventById(note.calendar_event_id) : null,
    mappings: attempt(() => database.speakers.getSpeakerMappings(note.id), []),
    profiles: attempt(() => database.speakers.getSpeakerProfiles(), []),
    dictionary: attempt(() => database.dictionary.getDictionary(), []),
  }).text;
}
