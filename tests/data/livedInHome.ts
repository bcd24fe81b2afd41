/*
 * Builds a populated user-data folder out of the sample texts, going through the application's
 * storage classes and correcting times by SQL afterwards. makeLivedInHome opens the database, runs
 * the steps of TRACES_OF_USE one after another on that one connection, and closes it. Notes come
 * before chats and labels, because those look notes up by title or content. Meetings take the
 * longest path: a plain note first, then transcript, speakers and audio, and the time once more.
 * The texts come out the same on each run, while times count back from now.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { openMeetingAudio } from '../../src/service/meetings/archive/openMeetingAudio.ts';
import { upsertCalendarEvents } from '../../src/service/storage/calendars/calendarEventWrites.ts';
import { DatabaseManager } from '../../src/service/storage/databaseManager.ts';
import { silentLogger } from '../../src/shared/logger.ts';
import { toBlob } from '../../src/shared/speakers/voiceVector.ts';
import { livedInEvents } from './livedInCalendar.ts';
import { addChats } from './livedInChats.ts';
import { addLabels } from './livedInLabels.ts';
import {
  DELETED_NOTES,
  DICTATIONS,
  type LivedMeeting,
  type LivedNote,
  MEETINGS,
  NOTES,
  type Person,
  SNIPPETS,
  WORDS,
} from './livedInTexts.ts';
import { numbers } from './madeText.ts';

interface Home {
  userData: string;
  database: DatabaseManager;
}

const HOUR_MS = 3_600_000;
const SECONDS_A_LINE = 6;
const VOICE_LENGTH = 512;

const timeOf = (hoursAgo: number) => new Date(Date.now() - hoursAgo * HOUR_MS);
/**
 * Drops the milliseconds and the zone, giving 2024-05-01 10:20:30 in UTC. That is the form
 * SQLite's own datetime() writes, so stored times compare correctly as text.
 */
const storedTime = (hoursAgo: number) => timeOf(hoursAgo).toISOString().slice(0, 19).replace('T', ' ');

function backdate({ database }: Home, noteId: number, hoursAgo: number): void {
  const at = storedTime(hoursAgo);
  database.db?.prepare('UPDATE notes SET created_at = ?, updated_at = ? WHERE id = ?').run(at, at, noteId);
}

function addNote(home: Home, { title, content, folder, hoursAgo }: LivedNote, type = 'personal'): number {
  const { containers, notes } = home.database;
  // A folder is created by the first note that names it and found by the later ones.
  const place =
    containers.getFolders().find(({ name }) => name === folder) ?? containers.createFolder(folder).folder;
  const { id } = notes.saveNote(title, content, type, null, null, place?.id).note;
  backdate(home, id, hoursAgo);
  return id;
}

function addDictations({ database }: Home): void {
  const random = numbers(7);
  // The gaps shrink towards the present: from 600 hours the next step lands between 539.7 and 540,
  // from 1 hour between 0.6 and 0.9. Each step cuts at least a tenth, so the loop ends.
  for (let hoursAgo = 600; hoursAgo > 0.1; hoursAgo = hoursAgo * 0.9 - random() * 0.3) {
    const text = DICTATIONS[Math.floor(random() * DICTATIONS.length)] ?? '';
    const { id } = database.history.saveTranscription(text, null, {
      analyticsOccurredAt: timeOf(hoursAgo).toISOString(),
    });
    database.db
      ?.prepare('UPDATE transcriptions SET created_at = ? WHERE id = ?')
      .run(storedTime(hoursAgo), id);
  }
  database.dictionary.setDictionary(WORDS);
  database.snippets.setSnippets(SNIPPETS);
}

/** The same for a person in every meeting. */
function voiceOf(name: string): Uint8Array {
  // The name alone sets the seed: 'Al' gives 65 * 7 + 108 = 563. The remainder keeps the seeds of
  // long names below 100,000.
  const random = numbers([...name].reduce((sum, letter) => sum * 7 + letter.charCodeAt(0), 0) % 100_000);
  return toBlob(Array.from({ length: VOICE_LENGTH }, () => random() - 0.5));
}

function nameSpeakers({ database: { speakers } }: Home, noteId: number, people: Person[]): void {
  people.forEach(({ name, email }, index) => {
    // Position in people decides the id, and addMeeting numbers the transcript's voices the same
    // way: voice 1 is speaker_0.
    const speakerId = `speaker_${index}`;
    speakers.saveNoteSpeakerEmbeddings(noteId, { [speakerId]: voiceOf(name) });
    speakers.setSpeakerMapping(
      noteId,
      speakerId,
      speakers.upsertSpeakerProfile(name, email, voiceOf(name)).id,
      name,
    );
  });
}

/** A hum on each track, as long as the meeting. */
export function addAudio(
  { userData, database }: Home,
  noteId: number,
  startedAt: number,
  durationSeconds: number,
): void {
  const staged = join(userData, 'staged-audio');
  mkdirSync(staged, { recursive: true });
  const track = (file: string, pitch: number) => {
    const hum = `sine=frequency=${pitch}:sample_rate=24000:duration=${durationSeconds}`;
    // Blocks until the file is written. It needs ffmpeg on the path, and throws when that is
    // missing or fails.
    execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', hum, join(staged, file)]);
    return { file, format: 'm4a', startedAt, durationSeconds } as const;
  };
  const archive = openMeetingAudio({ userData, database });
  archive.adoptStagedSession(noteId, staged, {
    startedAt,
    tracks: { system: track('system.m4a', 160), mic: track('mic.m4a', 240) },
  });
  archive.markReprocessSkipped(noteId, 'disabled');
}

/** Without a fingerprint, which no transcript can then differ from. */
function metaOf({ chapters, actions, pins, questions }: NonNullable<LivedMeeting['marks']>) {
  const startOf = (line: number) => line * SECONDS_A_LINE;
  return {
    pins: pins.map(startOf),
    insights: {
      chapters: chapters.map(([line, title]) => ({ start: startOf(line), title })),
      actions: actions.map(([line, text, owner]) => ({
        id: `action-${line}`,
        start: startOf(line),
        text,
        owner,
      })),
      questions,
    },
  };
}

function addMeeting(home: Home, meeting: LivedMeeting): void {
  const { people, guests = [], strangers = [], lines, summary = null, hoursAgo } = meeting;
  const id = addNote(home, meeting, 'meeting');
  const transcript = lines.map(([voice, text], index) => ({
    text,
    source: voice === 0 ? 'mic' : 'system',
    speaker: voice === 0 ? 'you' : `speaker_${voice - 1}`,
    timestamp: index * SECONDS_A_LINE,
    endTimestamp: (index + 1) * SECONDS_A_LINE - 0.5,
  }));
  const invited = [...people, ...guests].map(({ name, email }) => ({
    email,
    displayName: name,
    responseStatus: 'accepted',
    self: false,
  }));
  home.database.notes.updateNote(id, {
    transcript: JSON.stringify(transcript),
    participants: JSON.stringify(invited),
    enhanced_content: summary,
  });
  if (meeting.marks) home.database.meetingNotes.updateNoteTranscriptMeta(id, metaOf(meeting.marks));
  nameSpeakers(home, id, people);
  // Strangers are numbered on from the people. With no people, the first is speaker_0, which is
  // voice 1 in the lines.
  for (const [index, who] of strangers.entries())
    home.database.speakers.saveNoteSpeakerEmbeddings(id, {
      [`speaker_${people.length + index}`]: voiceOf(who),
    });
  addAudio(home, id, timeOf(hoursAgo).getTime(), lines.length * SECONDS_A_LINE);
  // Several writes have followed the backdating in addNote, so both times are set again at the
  // end.
  backdate(home, id, hoursAgo);
}

function addNotes(home: Home): void {
  for (const note of NOTES) addNote(home, note);
  for (const meeting of MEETINGS) addMeeting(home, meeting);
  // These are saved like the others first, since only a stored note has an id to delete.
  home.database.deletedNotes.deleteNotes(DELETED_NOTES.map((note) => addNote(home, note)));
}

const addCalendar = ({ database }: Home): void => upsertCalendarEvents(database, livedInEvents());

/** In their order: a later one finds what the earlier ones left. */
const TRACES_OF_USE: ReadonlyArray<(home: Home) => void> = [
  addDictations,
  addNotes,
  addChats,
  addLabels,
  addCalendar,
];

/** Leaves in a user's folder what some weeks with Orvane would. Only while the application does not run. */
export function makeLivedInHome(userData: string): void {
  mkdirSync(userData, { recursive: true });
  const database = new DatabaseManager({ userData, logger: silentLogger });
  for (const leave of TRACES_OF_USE) leave({ userData, database });
  database.db?.close();
}
