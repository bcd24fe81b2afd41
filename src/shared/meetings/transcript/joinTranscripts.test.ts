import { expect, it } from 'vitest';
import { joinTranscripts } from './joinTranscripts.ts';
import type { StoredTranscriptSegment } from './segmentFields.ts';

const EPOCH = 1_800_000_000_000;

const said = (second: number, text: string, more: object = {}): StoredTranscriptSegment => ({
  text,
  source: 'system',
  timestamp: EPOCH + second * 1000,
  ...more,
});
const corrected = { textEdited: true };
const named = (speakerName: string) => ({
  speaker: 'speaker_0',
  speakerName,
  speakerLocked: true,
  speakerStatus: 'locked',
});

it.each<[string, StoredTranscriptSegment[], StoredTranscriptSegment[], string[]]>([
  [
    'a correction and what was said meanwhile',
    [said(1, 'Koval Chick'), said(9, 'Go on.')],
    [said(1, 'Kowalczyk', corrected)],
    ['Kowalczyk', 'Go on.'],
  ],
  [
    'a line that came late, at its time',
    [said(1, 'One.', corrected), said(9, 'Three.')],
    [said(1, 'Won.'), said(5, 'Two.'), said(9, 'Three.')],
    ['One.', 'Two.', 'Three.'],
  ],
  [
    'the winner’s words where both have corrected them',
    [said(1, 'Anna', corrected)],
    [said(1, 'Ana', corrected)],
    ['Anna'],
  ],
  [
    'a name that was given while a voice was only guessed',
    [said(1, 'Hello.', { speaker: 'speaker_0', speakerStatus: 'provisional' }), said(9, 'Bye.')],
    [said(1, 'Hello.', named('Dana'))],
    ['Dana: Hello.', 'Bye.'],
  ],
  [
    'both of two answers that were given at once',
    [said(1, 'Yes.'), said(1, 'Sure.')],
    [said(1, 'Yes.')],
    ['Yes.', 'Sure.'],
  ],
])('holds %s', (_what, winner, loser, expected) => {
  const joined = joinTranscripts(JSON.stringify(winner), JSON.stringify(loser));
  const lines: StoredTranscriptSegment[] = JSON.parse(joined ?? '[]');
  expect(lines.map(({ speakerName, text }) => (speakerName ? `${speakerName}: ${text}` : text))).toEqual(
    expected,
  );
});

it('leaves a transcript alone that a pass has written anew', () => {
  const [live, rebuilt] = [[said(1, 'Hello.')], [said(1, 'Hello.', { timestamp: 1 }), said(9, 'Resumed.')]];
  expect(joinTranscripts(JSON.stringify(live), JSON.stringify(rebuilt))).toBeNull();
});
