import type { DictationInputKind } from './dictationLifecycle.ts';

export const ONBOARDING_DEMO_KINDS = ['dictation', 'assistant'] as const;
export type OnboardingDemoKind = (typeof ONBOARDING_DEMO_KINDS)[number];

/** Everything that can ask for the microphone; a meeting started by hand is never a demo. */
type OnboardingInputKind = DictationInputKind | 'meeting';

/** While the first run holds the screen, only the input that its running demo asks for gets through. */
export function isOnboardingInputAllowed(
  onboardingActive: boolean,
  demoKind: OnboardingDemoKind | null,
  inputKind: OnboardingInputKind,
): boolean {
  return !onboardingActive || demoKind === inputKind;
}
