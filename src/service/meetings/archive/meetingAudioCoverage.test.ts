/*
 * Runs the coverage rules over made sessions and checks which reason, or null, each one gets. The
 * table varies recordings of an hour and of fifteen seconds, with passing rows beside failing
 * ones, so that a changed limit or order of checks turns a row over. Two further calls pin
 * complete results.
 */
import { expect, test } from 'vitest';
import { evaluateArchiveCoverage, evaluateSessionCoverage } from './meetingAudioCoverage.ts';

type Session = Parameters<typeof evaluateSessionCoverage>[0];

/**
 * Each gap is a pair of seconds: how far into the track it begins, and how long it lasts.
 */
const hour = (...gaps: Array<[number, number]>) => ({
  startedAt: 0,
  durationSeconds: 3600,
  gaps: gaps.map(([at, seconds]) => ({ at, seconds })),
});
const whole = hour();
/**
 * In fifteen seconds, a track two seconds short already falls below MIN_COVERAGE_RATIO: 13 of 15
 * is 0.867.
 */
const brief = { startedAt: 0, durationSeconds: 15 };

test.each<[string, Omit<Session, 'id'>, string | null]>([
  ['two whole tracks', { tracks: { system: whole, mic: whole } }, null],
  ['a gap of ten seconds', { tracks: { system: whole, mic: hour([100, 10]) } }, null],
  ['two gaps that overlap', { tracks: { system: hour([104, 7], [100, 6]), mic: whole } }, 'system-hole'],
  [
    'a late microphone',
    { tracks: { system: whole, mic: { startedAt: 12_000, durationSeconds: 3588 } } },
    'mic-hole',
  ],
  [
    'a thin microphone and a holed call',
    { tracks: { system: hour([9, 20]), mic: hour([3000, 900]) } },
    'mic-coverage',
  ],
  [
    'a brief part whose microphone opened a moment later',
    { tracks: { system: brief, mic: { startedAt: 2000, durationSeconds: 12 } } },
    null,
  ],
  [
    'a brief part that lost as much',
    { tracks: { system: brief, mic: { ...brief, gaps: [{ at: 5, seconds: 3 }] } } },
    'mic-coverage',
  ],
  [
    'or whose microphone ended early',
    { tracks: { system: brief, mic: { ...brief, durationSeconds: 9 } } },
    'mic-coverage',
  ],
  ['a lost call', { tracks: { mic: whole } }, 'missing-system-track'],
  ['a machine without system audio', { systemAudio: 'none', tracks: { mic: whole } }, null],
  ['a lost microphone', { tracks: { system: whole } }, 'missing-mic-track'],
  ['an uploaded mix', { source: 'upload', tracks: { system: whole } }, null],
  [
    'an unknown start',
    { tracks: { system: whole, mic: { ...whole, startedAt: null } } },
    'mic-start-unknown',
  ],
  ['an empty track', { tracks: { system: { ...whole, durationSeconds: 0 }, mic: whole } }, 'system-empty'],
])('%s', (_name, session, reason) => {
  // The rows state only the verdict; toMatchObject leaves the measured figures out of the
  // comparison.
  expect(evaluateSessionCoverage({ id: '1', ...session })).toMatchObject({ ok: reason === null, reason });
});

test('a verdict shows its figures, and a note without sessions has no audio', () => {
  // The gap of 11 seconds leaves 3589 of 3600, which rounds to 0.997: ample coverage, so only the
  // hole refuses it.
  expect(evaluateSessionCoverage({ id: '1', tracks: { system: whole, mic: hour([1800, 11]) } })).toEqual({
    sessionId: '1',
    spanSeconds: 3600,
    systemRatio: 1,
    micRatio: 0.997,
    systemLongestHoleSeconds: 0,
    micLongestHoleSeconds: 11,
    ok: false,
    reason: 'mic-hole',
  });
  expect(evaluateArchiveCoverage(null)).toEqual({
    ok: false,
    reason: 'no-audio',
    sessionId: null,
    sessions: [],
  });
});
