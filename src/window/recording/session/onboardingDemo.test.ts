import { afterEach, expect, it, vi } from 'vitest';
import { publishToDemo } from './onboardingDemo.ts';

afterEach(() => localStorage.clear());

it('shows the steps of a dictation to the first run alone', () => {
  const publishOnboardingDemoEvent = vi.fn(async () => {
    throw new Error('the service is gone');
  });
  const publish = publishToDemo({ publishOnboardingDemoEvent });
  const event = { kind: 'dictation', status: 'success', text: 'hello' } as const;
  publish(event);
  localStorage.setItem('onboardingCompleted', 'true');
  publish({ ...event, text: 'a secret' });
  expect(publishOnboardingDemoEvent.mock.calls).toEqual([[event]]);
});
