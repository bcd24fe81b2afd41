import { expect, it } from 'vitest';
import {
  hasGuessedVoice,
  type StoredTranscriptSegment,
} from '../../../shared/meetings/transcript/segmentFields.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { storageTestBed } from '../../storage/testing/storageTestBed.ts';
import { NoteLines } from '../noteLines.ts';
import { saveFoundVoices } from './foundVoices.ts';

const bed = storageTestBed();
const EPOCH = 1_800_000_000_000;

const said = (text: string, index: number, more: object = {}): StoredTranscriptSegment => ({
  text,
  source: 'system',
  timestamp: EPOCH + index * 20_000,
  ...more,
});

/** Lays voices over a note's lines. Answers each line with who said it, and the people who were named. */
function lay(
  lines: StoredTranscriptSegment[],
  segments?: StoredTranscriptSegment[],
  speakerEmbeddings: Record<string, number[]> = {},
  isPastEvent = false,
) {
  const { notes } = bed.database;
  const noteId = notes.saveNote('Call', '').note.id;
  const participants = JSON.stringify([{ email: 'anna@firm.test', displayName: 'Anna' }]);
  notes.updateNote(noteId, { transcript: JSON.stringify(lines), participants }, { origin: 'recording' });
  const named: object[] = [];
  saveFoundVoices(noteId, segments ? { segments, speakerEmbeddings } : null, {
    ...bed,
    noteLines: new NoteLines({
      ...bed,
      notes,
      effects: { writeCopies: () => undefined },
      push: fakeHub().hub.push,
    }),
    speakers: {
      meeting: {
        resolveOneOnOneAttendeeForNote: () =>
          isPastEvent ? null : { displayName: 'Anna', email: 'anna@firm.test' },
      },
      people: {
        saveNoteSpeakerEmbeddings: () => ({ success: true }),
        setSpeakerMapping: (naming) => {
          named.push(naming);
          return { success: true, profileId: null, correction: null };
        },
      },
    },
  });
  const stored: StoredTranscriptSegment[] = JSON.parse(notes.getNote(noteId)?.transcript ?? '[]');
  return {
    named,
    stored,
    lines: stored.map(({ text, speaker, speakerName }) => [text, speakerName ?? speaker]),
  };
}

it('gives the name of a turn to the voice that spoke in it, and to no other', () => {
  const guess = { speaker: 'speaker_0', speakerStatus: 'provisional' };
  const byTurn = {
    speakerName: 'Anna',
    speakerLocked: true,
    speakerStatus: 'locked',
    speakerLockSource: 'turn',
  };
  // Until the voices are told apart, both stand in one turn
  const texts = ['Hello.', 'Welcome to the meeting.', 'Thanks.', 'Good.'];
  const { named, lines } = lay(
    texts.map((text, index) => said(text, index, { ...guess, ...([1, 2].includes(index) && byTurn) })),
    texts.map((text, index) => said(text, index, { speaker: `speaker_${index % 2}` })),
  );
  expect(lines.map(([, speaker]) => speaker)).toEqual(['speaker_0', 'Anna', 'speaker_0', 'Anna']);
  expect(named).toMatchObject([{ speakerId: 'speaker_1', displayName: 'Anna', email: 'anna@firm.test' }]);
});

it('gives the names of two turns to two people, though one of them said more in both', () => {
  const texts = [
    'We begin with the budget.',
    'Good.',
    'The costs are down by a third.',
    'By how much is that?',
  ];
  const { named } = lay(
    texts.map((text, index) =>
      said(text, index, {
        speaker: 'speaker_0',
        speakerName: index < 2 ? 'Anna' : 'Piet',
        speakerLocked: true,
        speakerStatus: 'locked',
        speakerLockSource: 'turn',
      }),
    ),
    texts.map((text, index) => said(text, index, { speaker: `speaker_${index % 2}` })),
  );
  expect(named).toMatchObject([
    { speakerId: 'speaker_0', displayName: 'Anna' },
    { speakerId: 'speaker_1', displayName: 'Piet' },
  ]);
});

it('gives that name to nobody whose voice the next recording still guesses', () => {
  const guess = { speaker: 'speaker_0', speakerStatus: 'provisional' };
  const byTurn = {
    speakerName: 'Anna',
    speakerLocked: true,
    speakerStatus: 'locked',
    speakerLockSource: 'turn',
  };
  const { lines } = lay(
    [said('Hello.', 0, { ...guess, ...byTurn }), said('And then?', 1, guess)],
    [said('Hello.', 0, { speaker: 'speaker_0' })],
  );
  expect(lines).toEqual([
    ['Hello.', 'Anna'],
    ['And then?', 'speaker_0'],
  ]);
});

it('leaves corrected words, and lines of another recording with the same words', () => {
  const { lines } = lay(
    [said('Okay.', 0), said('Kowalczyk', 1, { textEdited: true }), said('Okay.', 9)],
    [said('Okay.', 0, { speaker: 'speaker_1' }), said('Koval Chick', 1, { speaker: 'speaker_2' })],
  );
  expect(lines).toEqual([
    ['Okay.', 'speaker_1'],
    ['Kowalczyk', 'speaker_2'],
    ['Okay.', undefined],
  ]);
});

it('takes a guessed voice for one where nobody tells them apart, so that a name is given to all of it', () => {
  const guess = { speaker: 'speaker_0', speakerIsPlaceholder: true, speakerStatus: 'provisional' };
  expect(lay([said('Hello.', 0, guess)]).stored.some(hasGuessedVoice)).toBe(false);
});

const VOICE = { speaker: 'speaker_1' };
const BO = { ...VOICE, suggestedName: 'Bo' };
it.each<[string, object, Record<string, number[]>, string, boolean?]>([
  ['gives way to a voice that tells who it is', VOICE, { speaker_1: [1] }, 'speaker_1'],
  ['stands for one that is too short to tell', VOICE, {}, 'Anna'],
  ['stands where no voice was found', {}, {}, 'Anna'],
  ['stands for the only voice of a meeting that outlasts its event', VOICE, { speaker_1: [1] }, 'Anna', true],
  ['gives way there to one of two', VOICE, { speaker_1: [1], speaker_2: [1] }, 'speaker_1', true],
  ['gives way there to somebody else who is known', BO, { speaker_1: [1] }, 'speaker_1', true],
])('the name of the one invitee %s', (_, found, fingerprints, label, isPastEvent) => {
  const guess = { speaker: 'speaker_0', speakerName: 'Anna', speakerStatus: 'provisional' };
  const told = said('Hello.', 0, { ...found, speakerStatus: 'confirmed' });
  const { lines, stored } = lay([said('Hello.', 0, guess)], [told], fingerprints, isPastEvent);
  expect([lines, stored.some(hasGuessedVoice)]).toEqual([[['Hello.', label]], false]);
});
