import { parseAttendeeList } from '../../../../shared/calendar/attendees.ts';
import {
  parseTranscriptSegments,
  resolveSegmentSpeakerName,
} from '../../../../shared/meetings/transcript/transcriptSegments.ts';
import { buildTurns, type TranscriptTurn } from '../../../../shared/meetings/transcript/transcriptTurns.ts';
import {
  buildSpeakerRoster,
  namingChoices,
  type SpeakerRosterEntry,
} from '../../../../shared/meetings/view/index.ts';
import type { SpeakerChoice } from '../../../../shared/speakers/knownPeople.ts';
import type { DatabaseManager } from '../../../storage/databaseManager.ts';

export type NoteView = ReturnType<typeof viewNote>;

/** What a user can do with the speakers on a note's page. */
export interface NotePage {
  onMap(speaker: SpeakerRosterEntry, choice: SpeakerChoice, turn?: TranscriptTurn): Promise<void>;
  onConfirm(speaker: SpeakerRosterEntry): Promise<void>;
  onDismiss(speaker: SpeakerRosterEntry): Promise<void>;
  /** What the picker takes at Enter. */
  choose(typed: string, current?: string): SpeakerChoice | null;
  /** Answers whether there was anything to take back. */
  undo(): Promise<boolean>;
}

function readSpeakers({ notes, speakers }: DatabaseManager, noteId: number) {
  const note = notes.getNote(noteId);
  const mappings = speakers.getSpeakerMappings(noteId);
  const names = Object.fromEntries(
    mappings.map(({ speaker_id, display_name }) => [speaker_id, display_name]),
  );
  return { note, mappings, names, lines: parseTranscriptSegments(note?.transcript) };
}

/** All that a note's page knows of its speakers. */
export function viewNote(database: DatabaseManager, noteId: number, isLive = false) {
  const { note, mappings, names, lines } = readSpeakers(database, noteId);
  const originEpochMs = lines[0]?.timestamp ?? 0;
  const turns = buildTurns(lines, { mode: 'clean', originEpochMs, speakerMappings: names });
  const profiles = database.speakers.getSpeakerProfiles();
  return {
    noteId,
    isLive,
    lines,
    mappings,
    names,
    turns,
    roster: buildSpeakerRoster(lines, turns, names, (key) => key),
    profiles,
    participants: parseAttendeeList(note?.participants).filter(({ self }) => !self),
    choices: namingChoices(profiles, lines, names),
  };
}

/** What the page shows for these lines, most of them first: a name, one with a question mark that it asks about, or nothing. */
export function shownNames(
  database: DatabaseManager,
  noteId: number,
  isMeant: (text: string) => boolean,
): string[] {
  const { lines, names } = readSpeakers(database, noteId);
  const lengths = new Map<string, number>();
  for (const line of lines.filter(({ text }) => isMeant(text))) {
    const question = line.suggestedName ? `${line.suggestedName}?` : '';
    const name = resolveSegmentSpeakerName(line, names) ?? question;
    lengths.set(name, (lengths.get(name) ?? 0) + line.text.length);
  }
  return [...lengths].sort(([, one], [, other]) => other - one).map(([name]) => name);
}
