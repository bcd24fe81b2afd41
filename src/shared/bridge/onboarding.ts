import type { OnboardingDemoKind } from '../windows/onboardingInputPolicy.ts';
import { push, request } from './member.ts';

export const ONBOARDING_DEMO_STATUSES = [
  'listening',
  /** A microphone level while listening. */
  'level',
  /** The transcript so far. */
  'partial',
  /** The recording ended; carries the whole transcript. */
  'processing',
  /** The assistant's reply so far. */
  'replying',
  'success',
  'error',
] as const;

export interface OnboardingDemoEvent {
  /** Stamped by the service, so that a late event of an earlier demo is recognised. */
  demoId: string;
  kind: OnboardingDemoKind;
  status: (typeof ONBOARDING_DEMO_STATUSES)[number];
  text?: string;
  message?: string;
  /** The assistant's tool at work. */
  tool?: string;
  /** From 0 to 1. */
  level?: number;
}

/** The first run of the application. */
export const onboardingMembers = {
  setOnboardingWindowMode: request<(mode: 'compact' | 'expanded' | 'restore') => boolean>({
    channel: 'onboarding-set-window-mode',
  }),
  setOnboardingActive: request<(active: boolean) => boolean>({ channel: 'onboarding-set-active' }),
};

/** The step of the first run in which the user tries the application for real. */
export const onboardingDemoMembers = {
  beginOnboardingDemo: request<(session: { id: string; kind: OnboardingDemoKind }) => boolean>({
    channel: 'onboarding-demo-begin',
  }),
  endOnboardingDemo: request<(id: string) => boolean>({ channel: 'onboarding-demo-end' }),
  stopOnboardingDemo: request<(id: string) => boolean>({ channel: 'onboarding-demo-stop' }),
  publishOnboardingDemoEvent: request<(event: Omit<OnboardingDemoEvent, 'demoId'>) => boolean>({
    channel: 'onboarding-demo-publish',
  }),
  onOnboardingDemoEvent: push<OnboardingDemoEvent>(),
};
