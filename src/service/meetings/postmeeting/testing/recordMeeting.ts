import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { diarizeRecording } from '../../../speakers/meeting/diarizeRecording.ts';
import { defaultSpeakerSettings } from '../../../speakers/speakerSettings.ts';
import type { speakersTestBed } from '../../../speakers/testing/speakersTestBed.ts';
import { MeetingAudioArchive } from '../../archive/meetingAudioArchive.ts';
import { MeetingLines } from '../../live/meetingLines.ts';
import { NoteLines } from '../../noteLines.ts';
import { saveRebuiltNote } from '../../pass/saveRebuiltNote.ts';
import { saveFoundVoices } from '../foundVoices.ts';
import type { Dice } from './diceFor.ts';
import { hearAgain, type MadePerson } from './madePeople.ts';
import type { MadeMeeting } from './nameCheck.ts';

type TestBed = ReturnType<typeof speakersTestBed>;

/** How alike a voice is to itself, taken from other stretches of the same recording. */
const HEARD_ANEW = 0.96;

/** Which cluster a diarizer gives each turn. Who is `parted` is heard as two voices. */
function clustersOf({ people, turns }: MadeMeeting, parted: MadePerson | undefined, dice: Dice): number[] {
  const order = dice.shuffled(people);
  return turns.map(({ who }, at) => (who === parted && at % 2 ? order.length : order.indexOf(who)));
}

/** Writes the lines of a running meeting. Answers what does as its stop does. */
export function recordMeeting({ database, storage, running }: TestBed, meeting: MadeMeeting) {
  const { id: noteId, beganAt, turns, voices } = meeting;
  const { logger, userData } = storage;
  const { speakers } = running;
  const push = { broadcastToWindows: () => undefined, to: () => undefined };
  const effects = { writeCopies: () => undefined };
  const noteLines = new NoteLines({ notes: database.notes, effects, push, logger });
  const lines = new MeetingLines({
    noteId,
    noteLines,
    restoreNote: () => undefined,
    speakers,
    push: push.to,
  });
  const attendee = speakers.meeting.resolveOneOnOneAttendeeForNote(noteId);
  if (attendee) lines.expectOnly(attendee.displayName);
  const said = turns.map(({ text, start }) => ({ text, timestamp: beganAt + start * 1000 }));
  for (const one of said) lines.add(one, 'system');

  return async (parted: MadePerson | undefined, dice: Dice): Promise<void> => {
    const pcmPath = join(userData, 'system.pcm');
    writeFileSync(pcmPath, 'sound');
    const clusters = clustersOf(meeting, parted, dice);
    const heard = turns.map(({ start, end }, at) => ({ start, end, speaker: `speaker_${clusters[at]}` }));
    const entries = said.map((one) => ({
      ...one,
      source: 'system' as const,
      committedAt: one.timestamp,
      hasBleedEvidence: false,
      likelyRenderBleed: false,
    }));
    const found = await diarizeRecording(
      {
        ...{ database, logger, settings: defaultSpeakerSettings(), readAudioMeta: () => null },
        diarization: { diarize: async () => heard },
        embeddings: {
          isAvailable: () => true,
          extractEmbedding: async (_wav, from) => {
            const voice = voices.get(turns.find(({ start }) => start === from)?.who as MadePerson);
            return voice ? hearAgain(voice, HEARD_ANEW, dice) : null;
          },
        },
      },
      { pcmPath, diarizedSource: 'system', startedAt: beganAt, segments: lines.withVoices(entries), noteId },
    );
    saveFoundVoices(noteId, found, { noteLines, database, speakers });
  };
}

/** As the pass after a meeting does, which hears its voices in another order. */
export function workThrough(
  { database, storage, running }: TestBed,
  meeting: MadeMeeting,
  parted: MadePerson | undefined,
  dice: Dice,
): void {
  const { id: noteId, beganAt, turns, voices } = meeting;
  const clusters = clustersOf(meeting, parted, dice).map((cluster) => `remote_speaker_${cluster}`);
  const segments = turns.map(({ text, start, end }, at) => {
    const timestamp = start + (dice.falls(0.5) ? 0 : dice.share() - 0.5);
    return { speaker: clusters[at] ?? '', source: 'system' as const, afterCall: false, timestamp, end, text };
  });
  const embeddings = new Map(
    turns.map(({ who }, at) => [
      clusters[at] ?? '',
      hearAgain(voices.get(who) ?? who.voice, HEARD_ANEW, dice),
    ]),
  );
  const track = {
    file: '',
    format: 's16le' as const,
    path: '',
    startedAt: beganAt,
    durationSeconds: turns.at(-1)?.end ?? 0,
  };
  const note = database.notes.getNote(noteId);
  if (!note) return;
  const { updated } = saveRebuiltNote(
    note,
    {
      ...{ version: 2, noteId, sampleRate: 24_000, createdAt: null },
      sessions: [{ id: 'only', startedAt: beganAt, dir: '', tracks: { system: track } }],
    },
    {
      ...{
        segments,
        callEndedAt: null,
        stats: {},
        embeddings,
        voices: [...embeddings.keys()].map((one) => [one]),
      },
      run: { engineId: 'made', model: 'made', speakersReused: false },
    },
    { archive: new MeetingAudioArchive({ root: storage.userData }), database, afterCallTitle: () => '' },
  );
  if (!updated) return;
  running.speakers.naming.tryAutoLabelOneOnOne(noteId);
  running.speakers.naming.matchNoteSpeakerProfiles(noteId);
}
