import { describe, expect, it } from 'vitest';
import { like, voice } from '../testing/madeVectors.ts';
import { speakersTestBed } from '../testing/speakersTestBed.ts';
import { reconcileLiveSpeakerState } from './reconcileLiveSpeakerState.ts';
import { resolveSpeakerExpectation } from './speakerExpectation.ts';

const bed = speakersTestBed();
const [ANN, BO] = [voice(0), voice(1)];

const config = (expectedCount: number, explicit: boolean) => ({ enabled: true, expectedCount, explicit });

it.each<[Partial<Parameters<typeof resolveSpeakerExpectation>[0]>, number, number]>([
  [{ config: config(5, true), ownCount: 2 }, 4, 4],
  [{ config: config(5, true), diarizedSource: 'mic' }, 5, 5],
  [{ config: config(2, false), ownCount: 4 }, 3, 3],
  [{ config: config(2, false) }, -1, 8],
  [{ diarizedSource: 'mic' }, -1, 8],
])('with %o asks the diarizer for %d voices and keeps %d', (facts, numSpeakers, cap) => {
  const nothingKnown = {
    config: null,
    ownCount: null,
    diarizedSource: 'system',
  } as const;
  expect(resolveSpeakerExpectation({ ...nothingKnown, ...facts })).toEqual({ numSpeakers, cap });
});

describe('the running meeting', () => {
  function invite(noteId: number, count: number): void {
    const participants = JSON.stringify(
      Array.from({ length: count }, (_, at) => ({ email: `p${at}@firm.test` })),
    );
    const { note } = bed.database.notes.updateNote(noteId, { participants });
    if (note) bed.running.speakers.meeting.participantsChanged(note);
  }

  it('expects more people as they are invited, and never fewer', () => {
    const { meeting } = bed.running.speakers;
    const [noteId, other] = [bed.meeting([], { invited: ['a@firm.test', 'b@firm.test'] }), bed.meeting([])];
    bed.database.notes.updateNote(noteId, { diarization_enabled: 0 });
    meeting.begin(noteId);
    expect([meeting.isEnabled, meeting.maxOtherSpeakers]).toEqual([false, 8]);
    for (const count of [4, 1]) invite(noteId, count);
    invite(other, 6);
    expect(bed.running.pushed).toEqual([
      ['onMeetingSessionSpeakerConfigUpdated', { enabled: false, expectedCount: 5 }],
    ]);
    expect([meeting.end()?.expectedCount, meeting.end()]).toEqual([5, null]);
  });

  it.each([
    [{ expectedCount: 3, countIsExplicit: true }, config(3, true)],
    [{ expectedCount: -3, countIsExplicit: 'true' }, config(5, false)],
    [{ expectedCount: 12 }, config(8, false)],
  ])('takes the settings %o from a window, and with four invitees ends as %o', (sent, ended) => {
    const { meeting } = bed.running.speakers;
    const noteId = bed.meeting([]);
    bed.running.call('setMeetingSessionSpeakerConfig', sent);
    meeting.begin(noteId);
    invite(noteId, 4);
    expect(meeting.end()).toEqual(ended);
  });

  it('knows only the voices of its invitees', () => {
    bed.person('Ann', ANN, 'ann@firm.test');
    bed.person('Bo', BO, 'bo@firm.test');
    const noteId = bed.meeting([], { invited: ['ANN@firm.test'] });
    const { meeting } = bed.running.speakers;
    expect(meeting.getLiveSpeakerProfiles(noteId)).toMatchObject([{ display_name: 'Ann' }]);
    expect(meeting.resolveOneOnOneAttendeeForNote(noteId)).toEqual({
      displayName: 'Ann',
      email: 'ann@firm.test',
    });
  });

  it.each([
    ['Ann', 'Ann'],
    ['ann@firm.test', 'Ann Lee'],
  ])('calls somebody who is known as %s, and invited as Ann Lee, %s', (known, displayName) => {
    bed.person(known, ANN, 'ann@firm.test');
    const noteId = bed.meeting([]);
    const participants = JSON.stringify([{ email: 'ann@firm.test', displayName: 'Ann Lee' }]);
    bed.database.notes.updateNote(noteId, { participants });
    expect(bed.running.speakers.meeting.resolveOneOnOneAttendeeForNote(noteId)).toMatchObject({
      displayName,
    });
  });
});

it('carries live names over to final ids, also where two of them change places', () => {
  const { speakers } = bed.database;
  const finalVoices = [BO, ANN, like(voice(2), 0.59, 3)];
  const noteId = bed.meeting(finalVoices);
  const named = (displayName: string, embedding: Float32Array) => ({
    embedding: [...embedding],
    displayName,
    profileId: null,
    noteId,
  });
  speakers.setSpeakerMapping(noteId, 'speaker_0', null, 'Ann', { source: 'user' });
  speakers.setSpeakerMapping(noteId, 'speaker_1', null, 'Bo', { source: 'auto-calendar' });
  const state = {
    speaker_0: named('Anne', ANN),
    speaker_1: named('Bo', BO),
    speaker_4: named('Cy', voice(2)),
  };
  const lines = bed.transcript(noteId);

  reconcileLiveSpeakerState(
    speakers,
    state,
    new Map(finalVoices.map((one, at) => [`speaker_${at}`, one])),
    lines,
  );
  expect(lines.slice(0, 3).map(({ speakerName }) => speakerName)).toEqual(['Bo', 'Ann', undefined]);
  expect(speakers.getSpeakerMappings(noteId)).toMatchObject([
    { speaker_id: 'speaker_0', display_name: 'Bo', source: 'auto-calendar' },
    { speaker_id: 'speaker_1', display_name: 'Ann', source: 'user' },
  ]);
});
