import type { DictationInputKind } from './dictationLifecycle.ts';

export type OnboardingDemoKind = 'dictation' | 'assistant';
/** Everything that can ask for the microphone; a meeting started by hand is never a demo. */
export type OnboardingInputKind = DictationInputKind | 'meeting';

export const ONBOARDING_DEMO_KINDS: ReadonlySet<unknown> = new Set<OnboardingDemoKind>([
  'dictation',
  'assistant',
]);

export const ONBOARDING_DEMO_STATUSES: ReadonlySet<unknown> = new Set([
  'listening',
  'level',
  'processing',
  'partial',
  'replying',
  'success',
  'error',
]);

/** While the first run holds the screen, only the input that its running demo asks for gets through. */
export function isOnboardingInputAllowed(
  onboardingActive: boolean,
  demoKind: OnboardingDemoKind | null,
  inputKind: OnboardingInputKind,
): boolean {
  return !onboardingActive || (ONBOARDING_DEMO_KINDS.has(demoKind) && demoKind === inputKind);
}
