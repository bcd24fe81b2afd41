/*
 * Writes a note's transcript as Markdown, plain text, SRT subtitles or JSON. Each formatter has
 * the same signature and the same path: transcriptEntries merges the segments and puts them on the
 * note's clock, speakers get their names, and the entries are laid out. The date is taken from the
 * segments as they were passed in, because entries hold seconds on that clock. Only the date
 * formats are kept between calls.
 */
import type { NoteItem } from '../bridge/noteRecords.ts';
import { timeZone } from '../home/timeZone.ts';
import { meetingStartEpochMs } from '../meetings/view/meetingTimes.ts';
import { memoize } from '../memoize.ts';
import { parseDbTimestamp } from '../storage/dbTimestamp.ts';
import type { Translate } from '../translate.ts';
import { cuesOf } from './subtitles.ts';
import {
  type SpeakerNames,
  type StoredSegment,
  speakerNamer,
  type TranscriptEntry,
  transcriptEntries,
} from './transcriptEntries.ts';

type TranscribedNote = Pick<NoteItem, 'title' | 'created_at' | 'participants'> &
  Partial<Pick<NoteItem, 'note_type'>>;

type TranscriptFormatter = (
  note: TranscribedNote,
  segments: readonly StoredSegment[],
  speakerNames: SpeakerNames,
  translate: Translate,
  /** When the note's sound begins, in epoch milliseconds. */
  audioOrigin?: number | null,
) => string;

/** How long a text is taken to be spoken where its end is not known. */
const spokenSeconds = (text: string): number => Math.max(3, text.length / 12);

/** Made once for each time zone, as that takes longer than the rest of a file. */
const dateFormats = memoize((_zone: string) => [
  new Intl.DateTimeFormat(undefined, { year: 'numeric', month: 'long', day: 'numeric' }),
  new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit' }),
]);

/** When the first word was spoken, as its page has it: an upload's row is as young as its transcript. In the system's form. */
function dateLine({ created_at }: TranscribedNote, spokenAt: number | null): string {
  // NaN makes an invalid date, which leads to the row's created_at below. A plain null would
  // become the year 1970.
  const spoken = new Date(spokenAt ?? Number.NaN);
  const date = Number.isNaN(spoken.getTime()) ? parseDbTimestamp(created_at) : spoken;
  if (!date) return '';
  // A format keeps the zone it was made in, so the current zone is asked for on each call and
  // serves as the key.
  const formats = dateFormats(timeZone());
  return formats.map((format) => format.format(date)).join(' ');
}

/**
 * Null and empty text count as an empty list. Whatever throws on the way, such as broken JSON or
 * an object in place of a list, gives no names, so the export still succeeds.
 */
function participantNames(participants: string | null): string[] {
  try {
    const people = JSON.parse(participants || '[]') as Array<{ displayName?: string; email?: string }>;
    return people.map(({ displayName, email }) => displayName || email || '').filter(Boolean);
  } catch {
    return [];
  }
}

/**
 * Fractions are cut off, never rounded up: 3725.9 becomes 3725, whose parts 1.03, 2.08 and 5 give
 * 01:02:05. Hours do not wrap at 24.
 */
function fullTimecode(seconds: number): string {
  const whole = Math.floor(seconds);
  const parts = [whole / 3600, (whole / 60) % 60, whole % 60];
  return parts.map((part) => String(Math.floor(part)).padStart(2, '0')).join(':');
}

/** Between `before` and `after`. Nothing in an upload whose voices nobody has told apart. */
function speakerIn(entries: readonly TranscriptEntry[], names: SpeakerNames, translate: Translate) {
  // Decided once for all entries: a single one with a speaker, name or source is enough to label
  // every entry, the unknown ones too. transcriptEntries has already taken the source from an
  // upload's lines.
  const isTold = entries.some(({ speaker, speakerName, source }) => speaker || speakerName || source);
  const nameOf = speakerNamer(names, translate);
  // The marks around the name go with it, so that no empty pair of asterisks or lone colon is
  // left.
  return (entry: TranscriptEntry, before: string, after: string): string =>
    isTold ? before + nameOf(entry) + after : '';
}

/** What and when it was, and who was there. */
export function headOfMd(note: TranscribedNote, translate: Translate, spokenAt: number | null): string[] {
  const people = participantNames(note.participants);
  // The empty last line is needed: formatMd puts '---' next, which directly under a line of text
  // would make that text a Markdown heading.
  return [
    `# ${note.title || translate('exportedFile.untitled')}`,
    '',
    `**${translate('exportedFile.date')}:** ${dateLine(note, spokenAt)}`,
    ...(people.length > 0 ? [`**${translate('notes.editor.participants')}:** ${people.join(', ')}`] : []),
    '',
  ];
}

export function headOfTxt(note: TranscribedNote, translate: Translate, spokenAt: number | null): string[] {
  const people = participantNames(note.participants);
  return [
    note.title || translate('exportedFile.untitled'),
    dateLine(note, spokenAt),
    ...(people.length > 0 ? [`${translate('notes.editor.participants')}: ${people.join(', ')}`] : []),
    '',
  ];
}

/** A transcript to read, in Markdown. */
export const formatMd: TranscriptFormatter = (note, segments, speakerNames, translate, audioOrigin) => {
  const entries = transcriptEntries(note, segments, audioOrigin);
  const speakerOf = speakerIn(entries, speakerNames, translate);
  return [
    ...headOfMd(note, translate, meetingStartEpochMs(segments, audioOrigin)),
    '---',
    '',
    ...entries.flatMap((entry) => [
      `${speakerOf(entry, '**', '** ')}\`${fullTimecode(entry.timestamp)}\``,
      entry.text,
      '',
    ]),
  ].join('\n');
};

/**
 * Has the layout of formatMd without its markup. Where no speaker is told, the time in brackets
 * stands alone.
 */
export const formatTxt: TranscriptFormatter = (note, segments, speakerNames, translate, audioOrigin) => {
  const entries = transcriptEntries(note, segments, audioOrigin);
  const speakerOf = speakerIn(entries, speakerNames, translate);
  return [
    ...headOfTxt(note, translate, meetingStartEpochMs(segments, audioOrigin)),
    '─'.repeat(34),
    '',
    ...entries.flatMap((entry) => [
      `[${fullTimecode(entry.timestamp)}]${speakerOf(entry, ' ', ':')}`,
      entry.text,
      '',
    ]),
  ].join('\n');
};

/**
 * Rounds to whole milliseconds before splitting, so that a carry reaches the seconds: 59.9996
 * becomes 60000 and then 00:01:00,000. Rounding the fraction alone would give 1000 milliseconds.
 */
function srtTime(seconds: number): string {
  const milliseconds = Math.round(seconds * 1000);
  return `${fullTimecode(milliseconds / 1000)},${String(milliseconds % 1000).padStart(3, '0')}`;
}

export const formatSrt: TranscriptFormatter = (note, segments, speakerNames, translate, audioOrigin) => {
  const entries = transcriptEntries(note, segments, audioOrigin);
  const speakerOf = speakerIn(entries, speakerNames, translate);
  const cues = entries.flatMap((entry, index) => {
    const next = entries[index + 1]?.timestamp ?? Number.POSITIVE_INFINITY;
    // A text of 60 letters at second 10 without a stored end is taken to last 5 seconds, until 15.
    // If the next entry begins at 12, it ends there, so that the two do not overlap.
    const end = Math.min(next, entry.spokenUntil ?? entry.timestamp + spokenSeconds(entry.text));
    // An empty line would end the cue.
    const text = entry.text.replace(/\n\s*\n/g, '\n');
    // Should the next entry begin earlier than this one, the end would lie before the start; the
    // maximum makes the length zero instead. cuesOf may split a long entry, and puts the name
    // before the first part only.
    return cuesOf(
      { start: entry.timestamp, end: Math.max(entry.timestamp, end), text },
      speakerOf(entry, '', ': '),
    );
  });
  // Numbers run over the cues, not the entries, as one entry can give several. The line break at
  // the end and the one from join make the blank line that parts SRT cues.
  return cues
    .map(({ start, end, text }, index) => `${index + 1}\n${srtTime(start)} --> ${srtTime(end)}\n${text}\n`)
    .join('\n');
};

/**
 * Uses the namer directly, so each segment has a speaker here, even where the other formats leave
 * the name out.
 */
export const formatJson: TranscriptFormatter = (note, segments, speakerNames, translate, audioOrigin) => {
  const entries = transcriptEntries(note, segments, audioOrigin);
  const nameOf = speakerNamer(speakerNames, translate);
  const lines = entries.map((entry) => ({
    speaker: nameOf(entry),
    timestamp: entry.timestamp,
    text: entry.text,
  }));
  // A set keeps the order of first appearance. Speakers are told apart by the name shown, so two
  // ids with the same name count as one.
  const speakers = [...new Set(lines.map(({ speaker }) => speaker))];
  const last = entries.at(-1);
  // The duration reaches from the clock's zero to the end of the last entry, or to the start of
  // its last segment where no end is stored. Without entries it is 0.
  const metadata = {
    title: note.title || translate('exportedFile.untitled'),
    date: dateLine(note, meetingStartEpochMs(segments, audioOrigin)),
    duration_seconds: Math.round(last?.spokenUntil ?? last?.endTimestamp ?? 0),
    speaker_count: speakers.length,
    segment_count: lines.length,
  };
  return JSON.stringify({ metadata, speakers, segments: lines }, null, 2);
};
