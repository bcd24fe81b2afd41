/*
 * Checks that confirming or suggesting a name respects a locked line, and which stored values read
 * as a speaker count.
 */
import { expect, it } from 'vitest';
import { applyConfirmedSpeaker, applySuggestedSpeaker, confirmedName } from './speakerAssignmentPolicy.ts';
import { normalizeStoredSpeakerCount } from './speakerCount.ts';

const LOCKED = { speakerStatus: 'locked', speakerLocked: true };

it.each([
  [{ speakerStatus: 'user_locked' }, { ...LOCKED, speakerLockSource: 'user' }],
  [
    { speakerLocked: true, speakerLockSource: 'diarization' },
    { ...LOCKED, speakerLockSource: 'diarization' },
  ],
  [
    { speakerStatus: 'suggested', speakerLockSource: 'suggestion', suggestedName: 'Bo' },
    {
      speakerStatus: 'confirmed',
      speakerLockSource: 'suggestion',
      speakerName: 'Ann',
      speakerIsPlaceholder: false,
    },
  ],
])('confirming a name on %o leaves %o', (line, expected) => {
  // The patch works in place, so each row is copied first. Strict equality also fails on a key
  // left as `undefined`, so `suggestedName` must really be deleted.
  expect(applyConfirmedSpeaker({ ...line }, confirmedName('Ann'))).toStrictEqual(expected);
});

it('suggests nobody for a locked line', () => {
  const line = { speakerStatus: 'user_locked' };
  expect(applySuggestedSpeaker({ ...line }, { suggestedName: 'Ann' })).toEqual(line);
});

it('reads only a whole number from 1 as a count of speakers', () => {
  // `null` converts to 0 and falls below 1, the string '3' converts to 3, and 20 is capped at 8.
  expect([null, 0, 2.5, 'x', '3', 20].map(normalizeStoredSpeakerCount)).toEqual([
    null,
    null,
    null,
    null,
    3,
    8,
  ]);
});
