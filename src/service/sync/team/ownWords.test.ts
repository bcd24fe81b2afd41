import { expect, it } from 'vitest';
import { parseAttendeeList } from '../../../shared/calendar/attendees.ts';
import { meetingIdentityOf } from '../../../shared/meetings/llmTranscript.ts';
import { parseTranscriptSegments } from '../../../shared/meetings/transcript/transcriptSegments.ts';
import { isYouSegment } from '../../../shared/meetings/transcript/transcriptTurns.ts';
import { summarySourceHash } from '../../../shared/notes/noteContentHash.ts';
import { ADA, settle, team } from '../testing/syncTestBed.ts';
import type { TestDevice } from '../testing/testDevice.ts';

const LINES = [
  { text: 'Shall we begin?', source: 'mic', timestamp: 1, speaker: 'you' },
  { text: 'Yes.', source: 'system', timestamp: 3, speaker: 'speaker_0' },
  { text: 'Just heard.', source: 'mic', timestamp: 5 },
];
const INVITED = [{ email: ADA, displayName: 'Ada', responseStatus: null, self: true }];

const spoken = (device: TestDevice) =>
  parseTranscriptSegments(device.note('Plan').transcript).map((line) =>
    [isYouSegment(line) ? 'You' : (line.speakerName ?? line.speaker), line.text].join(': '),
  );
const hasCurrentSummary = (device: TestDevice) => {
  const { content, transcript, enhanced_at_content_hash: mark } = device.note('Plan');
  return mark === summarySourceHash(content, transcript);
};

it('says "you" to each reader of a team’s meeting only for his own words', async () => {
  const { ada, ben, syncing } = await team();
  const desk = await syncing(ADA);
  const transcript = JSON.stringify(LINES);
  const enhanced_at_content_hash = summarySourceHash('first', transcript);
  const participants = JSON.stringify(INVITED);
  ada.edit('Plan', { transcript, participants, enhanced_content: 'They began.', enhanced_at_content_hash });
  await settle(ada, ben, desk);
  expect(ada.note('Plan').transcript).toBe(transcript);
  expect(desk.note('Plan')).toMatchObject({ transcript, participants });
  expect(spoken(ben)).toEqual(['Ada: Shall we begin?', 'speaker_0: Yes.', 'Ada: Just heard.']);
  expect(meetingIdentityOf(ben.note('Plan').participants).selfName).toBeNull();
  expect([ada, ben, desk].map(hasCurrentSummary)).toEqual([true, true, true]);

  const [first, second] = parseTranscriptSegments(ben.note('Plan').transcript);
  await ben.bridge.correctNoteLines(ben.note('Plan').id, [
    { id: first?.id ?? '', text: 'Shall we start?' },
    { id: second?.id ?? '', speakerName: 'Cy', speakerLocked: true },
  ]);
  await settle(ben, ada, desk);
  for (const device of [ada, desk]) {
    expect(spoken(device)).toEqual(['You: Shall we start?', 'Cy: Yes.', 'You: Just heard.']);
    expect(meetingIdentityOf(device.note('Plan').participants).selfName).toBe('Ada');
  }
  expect([ada, ben, desk].flatMap((device) => device.notes())).toHaveLength(3);
});

it('has whoever recorded among the people whom he listed himself, and his words back from a teammate', async () => {
  const { ada, ben, syncing } = await team();
  const desk = await syncing(ADA);
  const transcript = JSON.stringify(LINES);
  const participants = JSON.stringify([{ email: 'ben@example.org', displayName: 'Ben', self: false }]);
  ada.edit('Plan', { transcript, participants });
  await settle(ada, ben, desk);
  const { participants: seen } = ben.note('Plan');
  expect(parseAttendeeList(seen).map(({ displayName }) => displayName)).toEqual(['Ben', 'Ada']);
  expect([ada, desk].map((device) => device.note('Plan').participants)).toEqual([participants, participants]);

  const [{ id = '' } = {}] = parseTranscriptSegments(ben.note('Plan').transcript);
  for (const [speakerName, shown] of [
    ['Cy', 'Cy'],
    ['Ada', 'You'],
  ] as const) {
    await ben.bridge.correctNoteLines(ben.note('Plan').id, [{ id, speakerName, speakerLocked: true }]);
    await settle(ben, ada, desk);
    expect([ada, desk].map((device) => spoken(device)[0])).toEqual(
      Array(2).fill(`${shown}: Shall we begin?`),
    );
  }
});
