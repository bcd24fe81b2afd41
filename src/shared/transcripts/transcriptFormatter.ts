import type { NoteItem } from '../bridge/noteRecords.ts';
import { parseDbTimestamp } from '../storage/dbTimestamp.ts';
import type { Translate } from '../translate.ts';
import {
  resolveSpeaker,
  type SpeakerNames,
  type StoredSegment,
  transcriptEntries,
} from './transcriptEntries.ts';

export type TranscribedNote = Pick<NoteItem, 'title' | 'created_at' | 'participants'>;

/** Made once, as that takes longer than the rest of a file. */
let dateFormats: readonly Intl.DateTimeFormat[] | undefined;

/** In the form that the system is set to. */
function dateLine(createdAt: string): string {
  dateFormats ??= [
    new Intl.DateTimeFormat(undefined, { year: 'numeric', month: 'long', day: 'numeric' }),
    new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit' }),
  ];
  const date = parseDbTimestamp(createdAt);
  return date ? dateFormats.map((format) => format.format(date)).join(' ') : '';
}

function participantNames(participants: string | null): string[] {
  try {
    const people = JSON.parse(participants || '[]') as Array<{ displayName?: string; email?: string }>;
    return people.map(({ displayName, email }) => displayName || email || '').filter(Boolean);
  } catch {
    return [];
  }
}

function clockTime(seconds: number): string {
  const whole = Math.floor(seconds);
  const parts = [whole / 3600, (whole / 60) % 60, whole % 60];
  return parts.map((part) => String(Math.floor(part)).padStart(2, '0')).join(':');
}

/** A transcript to read, in Markdown. */
export function formatMd(
  note: TranscribedNote,
  segments: readonly StoredSegment[],
  speakerNames: SpeakerNames,
  translate: Translate,
): string {
  const people = participantNames(note.participants);
  return [
    `# ${note.title || 'Untitled'}`,
    '',
    `**Date:** ${dateLine(note.created_at)}`,
    ...(people.length > 0 ? [`**${translate('notes.editor.participants')}:** ${people.join(', ')}`] : []),
    '',
    '---',
    '',
    ...transcriptEntries(note, segments).flatMap((entry) => [
      `**${resolveSpeaker(entry, speakerNames, translate)}** \`${clockTime(entry.timestamp)}\``,
      entry.text,
      '',
    ]),
  ].join('\n');
}
