/*
 * Renders the first run for a test from a chosen session record, settings and service answers, and
 * returns handles to drive and inspect it. Storage, settings and the fake service are prepared
 * before rendering, so the components find them on their first read.
 */
import { render, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { onTestFinished, vi } from 'vitest';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import {
  createOnboardingSession,
  type OnboardingSession,
  storeOnboardingSession,
} from '../../../onboarding/session.ts';
import { type SettingsFields, useSettingsStore } from '../../../settings/index.ts';
import { ToastProvider } from '../../kit/toasts/index.ts';
import { LocalModelDownloadsCard } from '../local/LocalModelDownloadsCard.tsx';
import { OnboardingFlow } from '../OnboardingFlow.tsx';

type Answers = NonNullable<Parameters<typeof fakeService>[0]>;

/**
 * Describes a setup in which holding works and no consent is needed; a test overrides single
 * members.
 */
const USUAL_ANSWERS: Answers = {
  getEffectiveDefaultHotkey: () => 'F8',
  updateHotkey: () => ({ success: true, message: '' }),
  getHotkeyModeInfo: () => ({
    isUsingGnome: false,
    isUsingHyprland: false,
    isUsingKDE: false,
    isUsingNativeShortcut: false,
    supportsPushToTalk: true,
    pushToTalkUnavailableReason: null,
    consent: 'unneeded',
  }),
};

/** The first run, resumed from this record, over default settings and a service with these answers. */
export function showFirstRun(
  session: Partial<OnboardingSession>,
  { settings = {}, answers = {} }: { settings?: Partial<SettingsFields>; answers?: Answers } = {},
) {
  localStorage.clear();
  storeOnboardingSession({ ...createOnboardingSession(), ...session });
  // `true` replaces the whole state instead of merging, so settings from an earlier test do not
  // leak in.
  useSettingsStore.setState({ ...useSettingsStore.getInitialState(), ...settings }, true);
  const service = fakeService({ ...USUAL_ANSWERS, ...answers });
  onTestFinished(service.stop);
  const onComplete = vi.fn();
  render(
    <ToastProvider>
      <OnboardingFlow onComplete={onComplete} />
      <LocalModelDownloadsCard placement="onboarding" />
    </ToastProvider>,
  );
  // Zero turns off the library's check of the CSS `pointer-events` property before each click.
  const user = userEvent.setup({ pointerEventsCheck: 0 });
  // Several controls may share a name, so the first without `disabled` wins. Throwing makes
  // `waitFor` in `press` try again until one is enabled or time runs out.
  function enabled(name: string, role: string): HTMLElement {
    const found = screen.getAllByRole(role, { name }).find((control) => !control.hasAttribute('disabled'));
    if (!found) throw new Error(`${name} is disabled`);
    return found;
  }
  return {
    service,
    user,
    onComplete,
    press: async (name: string, role = 'button') => user.click(await waitFor(() => enabled(name, role))),
    /** The first value of each call of one member. */
    sentTo: (member: string) => service.calls.filter(([name]) => name === member).map(([, value]) => value),
  };
}
