import { describe, expect, it } from 'vitest';
import { toBlob } from '../../../shared/speakers/voiceVector.ts';
import { like, voice } from '../testing/madeVectors.ts';
import { noteCalendarCoverage, type RecordingFacts, recordedSpan } from './calendarCoverage.ts';
import { decideCorrectionPropagation } from './speakerCorrection.ts';
import { invitationOf, type MatchOptions, matchSpeakerProfiles } from './speakerProfileMatch.ts';

const HEARD = voice(0);
const person = (id: number, display_name: string, embedding: Float32Array) => ({
  id,
  display_name,
  email:
    display_name === 'Nomail'
      ? null
      : `${display_name.toLowerCase()}@${display_name === 'Guest' ? 'else' : 'firm'}.test`,
  embedding,
});
const inviting = (...names: string[]) =>
  invitationOf(JSON.stringify(names.map((name) => ({ email: `${name}@Firm.test` }))));
const shown = (...args: Parameters<typeof matchSpeakerProfiles>) =>
  matchSpeakerProfiles(...args).map(
    ({ profile, confirmed }) => profile.display_name + (confirmed ? '' : '?'),
  );

describe('a voice', () => {
  const ranOver = { people: new Set(['ann@firm.test']), groups: new Set<string>(), complete: false };
  const rejecting = (cosine: number) => new Map([[1, [toBlob(like(HEARD, cosine, 9))]]]);

  it.each<[string, Record<string, number>, MatchOptions, string[]]>([
    ['is too far from everyone', { Ann: 0.69 }, {}, []],
    ['is near enough to ask', { Ann: 0.71 }, {}, ['Ann?']],
    ['is clearly one person', { Ann: 0.8, Bo: 0.7 }, {}, ['Ann']],
    ['is nearly as close to another', { Ann: 0.8, Bo: 0.75 }, {}, ['Ann?']],
    ['is one person, saved twice', { Ann: 0.97, Anne: 0.96 }, {}, ['Ann']],
    ['may never be named unasked', { Ann: 0.99 }, { confirmAt: 0 }, ['Ann?']],
    ['is an invitee', { Ann: 0.8 }, { invitation: inviting('ann') }, ['Ann']],
    ['is nobody who was invited', { Bo: 0.99 }, { invitation: inviting('ann') }, []],
    ['is a little closer to an outsider', { Ann: 0.81, Bo: 0.9 }, { invitation: inviting('ann') }, ['Ann?']],
    ['is much closer to an outsider', { Ann: 0.79, Bo: 0.9 }, { invitation: inviting('ann') }, []],
    ['has no address to check', { Nomail: 0.9 }, { invitation: inviting('ann') }, ['Nomail?']],
    ['has no address and a closer rival', { Nomail: 0.8, Bo: 0.82 }, { invitation: inviting('ann') }, []],
    ['may be on the list', { Ann: 0.9 }, { invitation: inviting('team') }, ['Ann?']],
    ['cannot be on the list', { Guest: 0.9 }, { invitation: inviting('team') }, []],
    [
      'is known from the list',
      { Guest: 0.9 },
      { invitation: inviting('team'), groupMembers: new Map([['team@firm.test', new Set([1])]]) },
      ['Guest'],
    ],
    ['spoke after the event', { Bo: 0.9 }, { invitation: ranOver }, ['Bo?']],
    ['was corrected away from the closest', { Ann: 0.85, Bo: 0.8 }, { rejections: rejecting(0.91) }, ['Bo']],
    ['is not the one that was corrected', { Ann: 0.85 }, { rejections: rejecting(0.89) }, ['Ann']],
  ])('that %s', (_, likeness, options, expected) => {
    const profiles = Object.entries(likeness).map(([name, cosine], at) =>
      person(at + 1, name, like(HEARD, cosine, at + 1)),
    );
    expect(shown([{ speaker_id: 'a', embedding: HEARD }], profiles, options)).toEqual(expected);
  });

  it('loses a person to a closer one, and is never compared with another kind of fingerprint', () => {
    const voices = [0.8, 0.9].map((cosine, at) => ({
      speaker_id: `${cosine}`,
      embedding: like(HEARD, cosine, at + 1),
    }));
    const profiles = [person(1, 'Short', HEARD.slice(0, 4)), person(2, 'Ann', HEARD)];
    expect(matchSpeakerProfiles(voices, profiles)).toMatchObject([{ speakerId: '0.9', profile: { id: 2 } }]);
  });
});

describe('an event of one hour', () => {
  const event = { start_time: '2025-03-03T10:00:00+01:00', end_time: '2025-03-03T10:00:00Z' };
  const [NINE, createdAt] = [Date.UTC(2025, 2, 3, 9), '2025-03-03 09:00:00'];
  const line = (timestamp: number) => ({ text: '', source: 'system' as const, timestamp });
  const track = { file: '', path: '', format: 'm4a' as const, startedAt: null, durationSeconds: 60 };
  const meta = {
    sessions: [NINE, NINE + 7_200_000].map((startedAt) => ({
      id: '',
      dir: '',
      startedAt,
      tracks: { mic: track },
    })),
  };

  it.each<[RecordingFacts, string | undefined, string]>([
    [{ createdAt, audioDurationSeconds: 4200 }, 'duration', 'complete'],
    [{ createdAt, audioDurationSeconds: 4201 }, 'duration', 'incomplete'],
    [{ createdAt, audioDurationSeconds: 60, meta }, 'audio', 'incomplete'],
    [{ createdAt, audioDurationSeconds: 0, transcript: [line(5000)] }, 'transcript', 'incomplete'],
    [{ transcript: [line(NINE - 660_000), line(NINE)] }, 'transcript', 'incomplete'],
    [{ createdAt, transcript: [line(5), line(NINE + 60_000)] }, 'transcript', 'complete'],
    [{ transcript: [line(5000)] }, undefined, 'complete'],
    [{ createdAt, endedAt: NINE + 7_200_000 }, 'clock', 'incomplete'],
  ])('covers recording %#', (facts, source, coverage) => {
    const span = recordedSpan(facts);
    expect([span?.source, noteCalendarCoverage({ event, span })]).toEqual([source, coverage]);
    expect(noteCalendarCoverage({ event: { ...event, is_all_day: 1 }, span })).toBe('complete');
  });
});

it.each([
  [{ toCorrected: 0.59, toProfile: 0 }, 'keep'],
  [{ toCorrected: 0.8, toProfile: 0.8 }, 'keep'],
  [{ toCorrected: 0.9, toProfile: 0, calendar: { allowed: false, invited: false } }, 'keep'],
  [{ toCorrected: 0.74, toProfile: 0.7 }, 'review'],
  [{ toCorrected: 0.9, toProfile: 0, hasInvitees: true }, 'review'],
  [{ toCorrected: 0.9, toProfile: 0, confirmAt: 0 }, 'review'],
  [{ toCorrected: 0.75, toProfile: 0.7 }, 'switch'],
])('follows a correction into %o with "%s"', (facts, decision) =>
  expect(decideCorrectionPropagation(facts)).toBe(decision),
);
