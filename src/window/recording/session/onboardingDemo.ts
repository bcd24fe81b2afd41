import type { Bridge } from '../../../shared/bridge/index.ts';
import type { OnboardingDemoEvent } from '../../../shared/bridge/onboarding.ts';
import type { SessionOptions } from './sessionOptions.ts';

export const isOnboardingCompleted = (): boolean => localStorage.getItem('onboardingCompleted') === 'true';

export const getOnboardingDemoKind = (voiceAgentRequested: boolean): OnboardingDemoEvent['kind'] =>
  voiceAgentRequested ? 'assistant' : 'dictation';

/** Shows a dictation's steps in the first run's demo. Afterwards what is spoken stays in this window. */
export const publishToDemo =
  (bridge: Pick<Bridge, 'publishOnboardingDemoEvent'>): NonNullable<SessionOptions['onDemoEvent']> =>
  (event) => {
    if (!isOnboardingCompleted()) bridge.publishOnboardingDemoEvent(event).catch(() => undefined);
  };
