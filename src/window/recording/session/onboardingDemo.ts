import type { Bridge } from '../../../shared/bridge/index.ts';
import type { SessionOptions } from './sessionOptions.ts';

export const isOnboardingCompleted = (): boolean => localStorage.getItem('onboardingCompleted') === 'true';

/** Shows a dictation's steps in the first run's demo. Afterwards what is spoken stays in this window. */
export const publishToDemo =
  (bridge: Pick<Bridge, 'publishOnboardingDemoEvent'>): NonNullable<SessionOptions['onDemoEvent']> =>
  (event) => {
    if (!isOnboardingCompleted()) bridge.publishOnboardingDemoEvent(event).catch(() => undefined);
  };
