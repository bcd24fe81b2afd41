import { expect, it, vi } from 'vitest';
import { MeetingMicStallWatchdog } from './meetingMicStallWatchdog.ts';

function watch(restart: () => Promise<void>) {
  let now = 0;
  const events: string[] = [];
  const onEvent = ({ type }: { type: string }) => events.push(`${now / 1000} ${type}`);
  const watchdog = new MeetingMicStallWatchdog({ restart, onEvent, now: () => now });
  async function until(second: number) {
    while (now < second * 1000) {
      now += 1000;
      watchdog.tick();
      await Promise.resolve();
    }
  }
  return { watchdog, events, until };
}

it('tries again with growing pauses while the rebuild fails, and at once in the next outage', async () => {
  const { watchdog, events, until } = watch(() => Promise.reject(new Error('No device')));
  await until(85);
  expect(events.splice(0)).toEqual([
    '5 stalled',
    ...[5, 7, 12, 22, 52, 82].map((at) => `${at} restart-failed`),
  ]);
  watchdog.recordChunk();
  await until(90);
  expect(events).toEqual(['85 resumed', '90 stalled', '90 restart-failed']);
});

it('gives a rebuilt microphone its full time, and says nothing of a rebuild that outlives the recording', async () => {
  const restart = vi.fn(async () => undefined);
  const { watchdog, events, until } = watch(restart);
  await until(9);
  restart.mockImplementationOnce(async () => void watchdog.stop());
  await until(30);
  expect(events).toEqual(['5 stalled', '5 restarted', '10 stalled']);
});
