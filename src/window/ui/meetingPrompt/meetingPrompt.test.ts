/*
 * Checks the two plain functions behind the meeting card, without drawing it. The texts and the
 * action are checked by a table of prompts. The delivery runs on fake timers, with one list that
 * notes down the callbacks, so that their order and their number are compared together.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import type { MeetingNotificationData } from '../../../shared/bridge/meetingRecords.ts';
import { resolveMeetingNotificationContent } from './resolveMeetingNotificationContent.ts';
import { subscribeMeetingNotificationData } from './subscribeMeetingNotificationData.ts';

// The columns are variant, summary, join link, expected title and expected action. "detected" has
// a summary and still expects no title, while "underway" has an empty one, which must come out as
// null and not as ''.
it.each([
  ['detected', 'Planning', null, null, 'start'],
  ['starting', 'Planning', 'https://meet.test', 'Planning', 'join'],
  ['underway', '', null, null, 'start'],
  ['another', 'New meeting', null, null, 'start'],
  ['switch', 'Planning', null, 'Planning', 'start'],
] as const)('a prompt that is %s, for the event "%s"', (variant, summary, joinUrl, title, action) => {
  const content = resolveMeetingNotificationContent({ variant, event: { summary }, joinUrl });
  expect(content).toMatchObject({ title, bodyKey: `meetingNotification.body.${variant}`, action });
});

it('the first prompt counts, whichever way it comes, and the card is ready once', async () => {
  vi.useFakeTimers();
  // Runs when an expectation fails too, so the fake clock does not outlive this test.
  onTestFinished(() => void vi.useRealTimers());
  const [first, second] = ['audio:1', 'audio:2'].map(
    (detectionId) => ({ detectionId }) as MeetingNotificationData,
  );
  let push: (data: MeetingNotificationData) => void = () => undefined;
  const calls: unknown[] = [];
  const stop = subscribeMeetingNotificationData({
    subscribe(deliver) {
      push = deliver;
      return () => calls.push('unsubscribed');
    },
    fetchPending: async () => first ?? null,
    onData: ({ detectionId }) => calls.push(detectionId),
    onVisible: () => calls.push('visible'),
    onReady: () => calls.push('ready'),
  });
  // One millisecond short of the 50 ms delay: the fetched prompt has arrived, but the card is not
  // yet reported visible. The second prompt comes into this gap and must neither replace the first
  // nor start a second timer.
  await vi.advanceTimersByTimeAsync(49);
  if (second) push(second);
  await vi.advanceTimersByTimeAsync(100);
  stop();
  expect(calls).toEqual(['audio:1', 'visible', 'ready', 'unsubscribed']);
});
