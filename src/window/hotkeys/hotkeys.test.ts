import { act, renderHook, waitFor } from '@testing-library/react';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { getValidationMessage } from '../../shared/hotkeys/hotkeyValidator.ts';
import { HOTKEY_SLOT_TITLES } from '../../shared/hotkeys/keyNames.ts';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { i18n, useSettingsStore } from '../settings/index.ts';
import {
  formatHotkeyListLabel,
  type UseHotkeyRegistrationOptions,
  useHotkey,
  useHotkeyModeInfo,
  useHotkeyRegistration,
  validateHotkeyForSlot,
} from './index.ts';

beforeEach(() => {
  vi.spyOn(navigator, 'platform', 'get').mockReturnValue('Win32');
});

test.each([
  ['Control+Super,F8', 'Ctrl+Win / F8'],
  ['', 'Ctrl+Win'],
])('the list "%s" reads %s', (list, label) => {
  expect(formatHotkeyListLabel(list)).toBe(label);
});

test('a refusal names the keys as the user’s keyboard does', async () => {
  await i18n.changeLanguage('de');
  onTestFinished(async () => void (await i18n.changeLanguage('en')));
  expect(validateHotkeyForSlot('Control+Alt+Delete', {}, i18n.t)).toBe(
    'Strg+Alt+Entf ist vom System reserviert',
  );
});

test('a hotkey of another slot is refused with that slot’s name', () => {
  const others = { [HOTKEY_SLOT_TITLES.meeting]: 'F9', [HOTKEY_SLOT_TITLES.translation]: 'F9,f8' };
  expect(validateHotkeyForSlot('F8', others, i18n.t)).toBe(
    'This shortcut is already used for Translation Shortcut.',
  );
  expect(validateHotkeyForSlot('F7', others, i18n.t)).toBeNull();
  expect(validateHotkeyForSlot('K', {}, i18n.t)).toMatch(/^Shortcuts must include/);
  expect(validateHotkeyForSlot('MediaPlayPause', {}, i18n.t)).toMatch(/hold Fn/);
});

test('the hotkey that is bound counts before the one that was chosen', () => {
  const { result } = renderHook(useHotkey);
  expect(result.current.hotkey).toBe('Control+Super');
  act(() => useSettingsStore.setState({ dictationKey: 'F7,F8' }));
  expect(result.current.hotkey).toBe('F7,F8');
  act(() => useSettingsStore.setState({ activeDictationKey: 'F8' }));
  expect(result.current.hotkey).toBe('F8');
});

test('only the answer for the latest hotkey counts', async () => {
  const answers: Array<(supportsPushToTalk: boolean) => void> = [];
  const { stop, push } = fakeService({
    getHotkeyModeInfo: () =>
      new Promise((resolve) => {
        answers.push((supportsPushToTalk) =>
          resolve({
            isUsingGnome: false,
            isUsingHyprland: true,
            isUsingKDE: false,
            isUsingNativeShortcut: true,
            supportsPushToTalk,
            pushToTalkUnavailableReason: null,
            consent: 'unneeded',
          }),
        );
      }),
    getHyprlandConfigStatus: () => ({ canWrite: false, path: '/hypr.conf' }),
  });
  onTestFinished(stop);
  const { result, rerender } = renderHook(({ hotkey }) => useHotkeyModeInfo('settings', hotkey), {
    initialProps: { hotkey: 'F8' },
  });
  rerender({ hotkey: 'F9' });
  await waitFor(() => expect(answers).toHaveLength(2));
  answers[1]?.(false);
  answers[0]?.(true);
  await waitFor(() =>
    expect(result.current).toMatchObject({
      isUsingHyprland: true,
      isUsingNativeShortcut: true,
      supportsPushToTalk: false,
      pushToTalkUnavailableReason: null,
      hyprlandConfigStatus: { canWrite: false, path: '/hypr.conf' },
      loaded: true,
    }),
  );
  // The user has answered the desktop's question about it
  push('onDictationKeyActive', 'F9');
  await waitFor(() => expect(answers).toHaveLength(3));
  answers[2]?.(true);
  await waitFor(() => expect(result.current.supportsPushToTalk).toBe(true));
});

describe('registering a hotkey', () => {
  function setUp(registerFn: UseHotkeyRegistrationOptions['registerFn']) {
    const showAlert = vi.fn();
    const onError = vi.fn();
    const { result } = renderHook(() => useHotkeyRegistration({ showAlert, onError, registerFn }));
    return { result, showAlert, onError };
  }
  const reject = (reason: unknown) => () => Promise.reject(reason);

  test.each<[string, string, string, UseHotkeyRegistrationOptions['registerFn']?]>([
    ['', 'Invalid Shortcut', 'Please enter a valid shortcut'],
    ['Control+Shift+Alt+K', 'Invalid Shortcut', 'Shortcuts are limited to three keys.'],
    [
      'F8',
      'Shortcut Not Registered',
      'This key could not be registered. Please choose a different key.',
      async () => ({ success: false }),
    ],
    ['F8', 'Shortcut Not Registered', 'Taken.', async () => ({ success: false, message: 'Taken.' })],
    ['F8', 'Shortcut Error', 'No service', reject(new Error('No service'))],
    ['F8', 'Shortcut Error', 'Failed to register the shortcut. Please try again.', reject('?')],
  ])('"%s" can end in "%s: %s"', async (hotkey, title, description, registerFn) => {
    const { result, showAlert, onError } = setUp(registerFn);
    expect(await act(() => result.current.registerHotkey(hotkey))).toBe(false);
    expect(showAlert.mock.calls).toEqual([[{ title, description }]]);
    expect(onError.mock.calls).toEqual([[description, hotkey]]);
    expect([result.current.lastError, result.current.isRegistering]).toEqual([description, false]);
  });

  test('goes one at a time, and says what is used now', async () => {
    let finish = (_: { success: boolean }) => {};
    const { result, showAlert, onError } = setUp(() => new Promise((resolve) => (finish = resolve)));
    let first: Promise<boolean> | undefined;
    act(() => {
      first = result.current.registerHotkey('F8,Control+Super');
    });
    expect(await act(() => result.current.registerHotkey(''))).toBe(false);
    expect([showAlert.mock.calls, onError.mock.calls]).toEqual([[], []]);
    await act(async () => finish({ success: true }));
    expect(await first).toBe(true);
    expect(showAlert.mock.calls).toEqual([
      [{ title: 'Shortcut Saved', description: 'Now using F8 / Ctrl+Win for dictation' }],
    ]);
  });
});

test.each([
  ['Command+Q', 'darwin', 'Cmd+Q is reserved by the system'],
  ['Shift', 'darwin', 'Or add a regular key'],
  ['Shift', 'win32', 'Or use two modifiers'],
  ['Control+Alt', 'darwin', 'Two-modifier shortcuts are not supported on macOS.'],
  ['RightControl', 'linux', 'not supported on Linux'],
  ['GLOBE', 'linux', 'only available on macOS'],
  ['Fn+K', 'darwin', 'can only be used by itself'],
  ['MouseButton4', 'win32', 'on macOS only'],
  ['Control+MouseButton4', 'darwin', 'cannot be combined'],
  ['Control+Shift+Alt+K', 'linux', 'limited to three keys'],
  ['LeftControl+RightControl', 'linux', 'Do not mix'],
] as const)('says why %s will not do on %s', (hotkey, platform, reason) => {
  expect(getValidationMessage(hotkey, platform, i18n.t)).toContain(reason);
});
