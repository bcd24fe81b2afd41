/*
 * Runs the relay against a fake hub: the tests call its handlers by name, as a page would, and
 * read from `pushed` what it broadcasts. The demo windows are mocks that answer true, so a false
 * can only come from the relay's own checks. Each test starts its own relay, because the open
 * attempt lives in that call's closure.
 */
import { expect, it, vi } from 'vitest';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { relayOnboardingDemo } from './onboardingDemoRelay.ts';

function startRelay() {
  const { hub, call, pushed } = fakeHub();
  const windows = {
    beginOnboardingDemo: vi.fn(() => true),
    stopOnboardingDemoRecording: vi.fn(() => true),
    endOnboardingDemo: vi.fn(() => end()),
  };
  // The mock above reads `end` only when it is called, by which time this line has set it. Through
  // it, ending a demo also clears the attempt.
  const end = relayOnboardingDemo(hub, windows);
  const publish = (event: object) =>
    call('publishOnboardingDemoEvent', { kind: 'dictation', status: 'level', ...event });
  return { call, publish, pushed, windows, end };
}

it('stamps what the pill reports with the attempt that runs, cut to what the page expects', () => {
  const { call, publish, pushed } = startRelay();
  call('beginOnboardingDemo', { id: 'first', kind: 'dictation' });
  call('beginOnboardingDemo', { id: 'second', kind: 'dictation' });
  // The relay writes its own `demoId` after the payload, so the forged one is lost. 1.7 is clamped
  // to 1, and a message that is no string is dropped.
  publish({ demoId: 'forged', level: 1.7, text: 'x'.repeat(25_000), message: 4 });
  const event = { demoId: 'second', kind: 'dictation', status: 'level', level: 1, text: 'x'.repeat(20_000) };
  expect(pushed).toEqual([['onOnboardingDemoEvent', event]]);
});

it.each([
  { id: 'x'.repeat(129), kind: 'dictation' },
  { id: 'a', kind: 'meeting' },
  { kind: 'dictation' },
  null,
])('refuses the attempt %j', (attempt) => {
  const { call, publish, windows } = startRelay();
  // An id of 129 characters is one too long. No attempt opens, so the event has nowhere to go
  // either.
  expect([call('beginOnboardingDemo', attempt), publish({})]).toEqual([false, false]);
  expect(windows.beginOnboardingDemo).not.toHaveBeenCalled();
});

it('lets only the page that began an attempt stop or end it', () => {
  const { call, publish, windows } = startRelay();
  call('beginOnboardingDemo', { id: 'now', kind: 'dictation' });
  expect([call('stopOnboardingDemo', 'late'), call('endOnboardingDemo', 'late')]).toEqual([false, true]);
  expect(windows.endOnboardingDemo).not.toHaveBeenCalled();
  // Stopping the recording keeps the attempt open, so results can still follow.
  expect([call('stopOnboardingDemo', 'now'), publish({}), publish({ kind: 'assistant' })]).toEqual([
    true,
    true,
    false,
  ]);
  call('endOnboardingDemo', 'now');
  expect(publish({})).toBe(false);
});
