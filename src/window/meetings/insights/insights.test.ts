import { expect, test } from 'vitest';
import { fnv1a, transcriptHash } from './fingerprint.ts';
import { buildInsightsPrompt, languageName } from './insightsPrompt.ts';
import { parseClock, parseInsightsResponse } from './insightsReply.ts';

const turns = [3, 60.2, 65.7, 200].map((start) => ({
  start,
  end: start + 5,
  speakerKey: 'a',
  text: 'x'.repeat(250),
}));

test('the fingerprint follows words and voices, and no name', () => {
  const line = { text: 'Hello', source: 'system', speaker: 'speaker_0' } as const;
  const [plain, named, moved] = [{}, { speakerName: 'Ana' }, { speaker: 'speaker_1' }].map((more) =>
    transcriptHash([{ ...line, ...more }]),
  );
  expect([fnv1a('foobar'), plain === named, plain === moved]).toEqual(['bf9cf968', true, false]);
});

test.each([
  ['[01:05]', 65],
  ['0:01:05', 65],
  ['65.5', 65.5],
  ['75:30', 4530],
  ['01:60', null],
  ['1:60:00', null],
  [-5, null],
  [null, null],
])('the clock %j is second %s', (clock, seconds) => {
  expect(parseClock(clock)).toBe(seconds);
});

test('a reply is read out of its prose, put on real turns, and rid of what is no good', () => {
  const reply = {
    chapters: [
      { start: '03:30', title: 'Dates.' },
      { start: '01:00', title: ' The  move ' },
      { start: '01:02', title: 'The same turn' },
      { start: 'soon', title: 'No time' },
    ],
    actions: [
      { at: '02:00', text: 'Call', owner: 'N/A' },
      { at: '01:05', text: 'Book the crane', owner: 'Ana' },
      { at: '01:05', text: 'Book the crane' },
      { at: '00:00', text: 'x'.repeat(301) },
    ],
    questions: ['When?', 'WHEN?', 7, 'Who?', 'Why?', 'How?'],
  };
  expect(parseInsightsResponse(`Here:\n\`\`\`JSON\n${JSON.stringify(reply)}\n\`\`\` Enjoy.`, turns)).toEqual({
    chapters: [
      { start: 3, title: 'The move' },
      { start: 200, title: 'Dates' },
    ],
    actions: [
      { id: `action-${fnv1a('Call|65.7')}`, start: 65.7, text: 'Call' },
      { id: `action-${fnv1a('Book the crane|65.7')}`, start: 65.7, text: 'Book the crane', owner: 'Ana' },
    ],
    questions: ['When?', 'Who?', 'Why?'],
  });
});

test.each(['', 'Sorry.', '} {', '[1]', '{"chapters": [{"title": ""}]}', null])(
  'the reply %j is no use',
  (reply) => {
    expect(parseInsightsResponse(reply, turns)).toBeNull();
  },
);

test('only a very long transcript has its turns shortened, and the language is named in English', () => {
  const promptOf = (times: number) =>
    buildInsightsPrompt(Array(times).fill(turns).flat(), () => 'Ana', {
      meetingTitle: 'Move',
      language: languageName('de'),
    });
  expect(promptOf(1).user).toMatch(/^Meeting: Move\n\nTranscript:\n\[00:03\] Ana: x{250}\n/);
  expect(promptOf(60).user).toMatch(/\[03:20\] Ana: x{200}…$/);
  expect([promptOf(1).system.split('\n').at(-1), languageName('en-GB')]).toEqual([
    'Write titles, actions and questions in German.',
    undefined,
  ]);
});
