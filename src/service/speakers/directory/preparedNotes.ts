import type { CalendarAttendee } from '../../../shared/bridge/calendarRecords.ts';
import { attendeeKind, normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import { addressesOfKind, parseAttendeeList } from '../../../shared/calendar/attendees.ts';
import { mailboxOf } from '../../../shared/emailAddress.ts';
import { groupBy } from '../../../shared/groupBy.ts';
import { isSpeakerLocked } from '../../../shared/speakers/speakerAssignmentPolicy.ts';
import type { DirectoryNoteRow } from '../../storage/speakers/voiceDirectoryRecords.ts';
import { parseJsonObject } from '../../storage/values.ts';
import { EDGE_TRIM_SECONDS, LONG_WINDOW_SECONDS } from '../embedding/meetingSpeakerEmbeddings.ts';
import { noteCalendarCoverage, recordedSpan } from '../matching/calendarCoverage.ts';
import { isNamed, readTranscript, type Transcript } from '../storedTranscript.ts';
import { type SpeakerTalk, speakerTurns } from './speakerTurns.ts';
import { tally } from './tally.ts';

/** An address on nearly every invitation is the user's. A colleague on most of them is not. */
const OWNER_EMAIL_SHARE = 0.9;
const OWNER_EMAIL_MIN_MEETINGS = 12;
const OWNER_LOCAL_PART_MIN = 4;
const OWNER_NAME_SHARE = 0.6;
const OWNER_NAME_MIN_MEETINGS = 4;

/** What a transcript tells of one of its speakers. */
interface NoteVoice extends SpeakerTalk {
  /** It is on the call, and neither named nor locked. */
  isUnnamed: boolean;
  longTurns: number;
}

/** A note without its words, so that those of a whole year never lie in memory. */
export interface PreparedNote {
  id: number;
  title: string;
  /** ISO. */
  date: string | null;
  /** By speaker id. */
  voices: ReadonlyMap<string, NoteVoice>;
  /** Only people: rooms and lists never speak. */
  participants: CalendarAttendee[];
  /** The invitation cannot list everyone who spoke. */
  calendarOpen: boolean;
  /** The names that the user gave its speakers in an imported library. */
  macWhisperNames: string[];
}

const longTurnsOf = (lines: Transcript): number =>
  lines.filter(
    ({ timestamp = Number.NaN, endTimestamp = Number.NaN }) =>
      endTimestamp - timestamp - 2 * EDGE_TRIM_SECONDS >= LONG_WINDOW_SECONDS,
  ).length;

function ranPastItsEvent(row: DirectoryNoteRow, transcript: Transcript): boolean {
  const { event_start: start_time, event_end: end_time, event_all_day: is_all_day } = row;
  if (!start_time || !end_time) return false;
  const span = recordedSpan({
    createdAt: row.created_at,
    audioDurationSeconds: row.audio_duration_seconds,
    transcript,
  });
  return noteCalendarCoverage({ event: { start_time, end_time, is_all_day }, span }) === 'incomplete';
}

function voicesOf(transcript: Transcript): Map<string, NoteVoice> {
  const turns = speakerTurns(transcript);
  return new Map(
    [...groupBy(transcript, ({ speaker }) => speaker)].flatMap(([speaker, lines]) => {
      if (!speaker) return [];
      const isUnnamed =
        lines.some(({ source }) => source !== 'mic') &&
        !lines.some((line) => isSpeakerLocked(line) || isNamed(line));
      const talk = turns.get(speaker) ?? { talkSeconds: 0, clip: null };
      return [[speaker, { ...talk, isUnnamed, longTurns: longTurnsOf(lines) }]];
    }),
  );
}

export function prepareNote(row: DirectoryNoteRow, text: string | null): PreparedNote {
  const transcript = readTranscript(text) ?? [];
  const attendees = parseAttendeeList(row.participants);
  const { speakerNames } = Object(parseJsonObject(row.transcript_meta).importedFrom);
  return {
    id: row.id,
    title: row.title ?? '',
    date: row.created_at ? row.created_at.replace(' ', 'T').replace(/Z?$/, 'Z') : null,
    voices: voicesOf(transcript),
    participants: attendees.filter((attendee) => attendeeKind(attendee) === 'person'),
    calendarOpen:
      attendees.some((attendee) => attendeeKind(attendee) === 'group') || ranPastItsEvent(row, transcript),
    macWhisperNames: Array.isArray(speakerNames)
      ? speakerNames.filter((name) => typeof name === 'string')
      : [],
  };
}

/** The values that stand in at least this share of the lists that hold any, once there are enough such lists. */
function ubiquitous(lists: ReadonlyArray<ReadonlySet<string>>, share: number, leastLists: number): string[] {
  const total = lists.filter(({ size }) => size > 0).length;
  const counts = [...tally(lists.flatMap((list) => [...list]))];
  return total < leastLists
    ? []
    : counts.filter(([, count]) => count >= share * total).map(([value]) => value);
}

/** The user's own addresses: the known ones, their mailbox at other domains, and what the invitations give away. */
export function inferSelfEmails(notes: readonly PreparedNote[], knownEmails: Iterable<string>): Set<string> {
  const known = [...knownEmails].flatMap((email) => normalizeEmail(email) ?? []);
  const mailboxes = new Set(known.map(mailboxOf).filter(({ length }) => length >= OWNER_LOCAL_PART_MIN));
  const invitations = notes.map(({ participants }) => addressesOfKind(participants, 'person'));
  const marked = notes.flatMap(({ participants }) => participants.filter(({ self }) => self === true));
  return new Set([
    ...known,
    ...addressesOfKind(marked, 'person'),
    ...invitations.flatMap((emails) => [...emails].filter((email) => mailboxes.has(mailboxOf(email)))),
    ...ubiquitous(invitations, OWNER_EMAIL_SHARE, OWNER_EMAIL_MIN_MEETINGS),
  ]);
}

/** The user's own name is the one that most imported meetings hold. In lower case. */
export function inferOwnerNames(notes: readonly PreparedNote[]): Set<string> {
  const names = notes.map(
    ({ macWhisperNames }) => new Set(macWhisperNames.map((name) => name.toLowerCase())),
  );
  return new Set(ubiquitous(names, OWNER_NAME_SHARE, OWNER_NAME_MIN_MEETINGS));
}
