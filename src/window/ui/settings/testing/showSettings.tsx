import { render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { onTestFinished, vi } from 'vitest';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { type SettingsFields, useSettingsStore } from '../../../settings/index.ts';
import { ToastProvider } from '../../kit/toasts/index.ts';
import { SettingsModal } from '../SettingsModal.tsx';

export type Answers = NonNullable<Parameters<typeof fakeService>[0]>;

const USUAL_ANSWERS: Answers = {
  getHotkeyModeInfo: () => ({
    isUsingGnome: false,
    isUsingHyprland: false,
    isUsingKDE: false,
    isUsingNativeShortcut: false,
    supportsPushToTalk: true,
    pushToTalkUnavailableReason: null,
    consent: 'unneeded',
  }),
  getEffectiveDefaultHotkey: () => 'F8',
  listGpus: () => [],
  getLabels: () => [],
  getLabelSettings: () => ({ autoApply: false }),
  listReprocessEngines: () => [],
  modelGetAll: () => [],
  testProviderConnection: () => ({ success: true }),
  noteFilesGetDefaultPath: () => '/home/ada/.config/Orvane/notes',
};

/** The whole dialog over default settings and a service with these answers. */
export function showSettings(
  section: string,
  { settings = {}, answers = {} }: { settings?: Partial<SettingsFields>; answers?: Answers } = {},
) {
  useSettingsStore.setState({ ...useSettingsStore.getInitialState(), ...settings }, true);
  const service = fakeService({ ...USUAL_ANSWERS, ...answers });
  onTestFinished(service.stop);
  const onOpenChange = vi.fn();
  render(
    <ToastProvider>
      <SettingsModal open initialSection={section} onOpenChange={onOpenChange} />
    </ToastProvider>,
  );
  const user = userEvent.setup({ pointerEventsCheck: 0 });
  return {
    service,
    user,
    onOpenChange,
    press: async (name: string | RegExp, role = 'button') =>
      user.click(await screen.findByRole(role, { name })),
    /** The values of each call of one member. */
    callsOf: (member: string) =>
      service.calls.filter(([name]) => name === member).map(([, ...values]) => values),
  };
}
