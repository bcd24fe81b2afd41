/*
 * Renders settings pages as macOS or Windows would show them and checks the words, key names and
 * service calls that differ between the two. Each test sets the platform with `runOn` before
 * `showSettings` renders the page, because the page is drawn for the system in force at that time.
 * The `answers` stand for the replies of the service, and `callsOf` or `service.calls` tell what
 * the page has asked of it. The replies come asynchronously, so the checks wait for the page to
 * settle.
 */
import { act, screen, waitFor } from '@testing-library/react';
import { expect, it } from 'vitest';
import type { Platform } from '../../../shared/platform.ts';
import { DEFAULT_SYSTEM_AUDIO_ACCESS } from '../../permissions/systemAudioAccess.ts';
import { getSettings } from '../../settings/index.ts';
import { runOn } from './testing/machines.ts';
import { type Answers, showSettings } from './testing/showSettings.tsx';

const ANSWERS: Answers = {
  checkMicrophoneAccess: () => ({ granted: true, status: 'granted' }),
  checkAccessibilityPermission: () => false,
  // Reads the platform when it is called and not when the constant is built, so one object can
  // serve the rows of both systems.
  checkSystemAudioAccess: () => ({
    ...DEFAULT_SYSTEM_AUDIO_ACCESS,
    mode: navigator.platform === 'MacIntel' ? 'native' : 'loopback',
  }),
  checkScreenRecordingAccess: () => ({ granted: false, status: 'denied', supported: true }),
};

// The last list of a row guards against wording of the other system. Matching is by substring and
// case, so 'Mac' in the `win32` row also rules out 'Match my Mac'.
it.each<[Platform, page: string, shown: string[], absent: string[]]>([
  ['darwin', 'general', ['Match my Mac', 'It starts quietly in the menu bar.', '⌘F'], ['tray', 'computer']],
  ['win32', 'general', ['Match my computer', 'It starts quietly in the background.', 'Ctrl F'], ['Mac']],
  ['darwin', 'shortcuts', ['⌃ ⌘ K'], ['Super']],
  ['win32', 'shortcuts', ['Ctrl + Win + K'], ['Super']],
  ['darwin', 'dictation', ['On this Mac', 'Your Mac’s mic indicator'], ['Wayland']],
  ['darwin', 'assistant', ['Screen Recording permission'], ['this computer']],
  ['win32', 'assistant', ['Let it see your screen'], ['Screen Recording permission']],
  ['darwin', 'models', ['Show in Finder', 'stored in the keychain'], ['Show folder']],
  ['darwin', 'privacy', ['Accessibility', 'System audio', 'Troubleshoot'], ['this computer']],
  ['win32', 'privacy', ['Stays on this computer'], ['Accessibility', 'System audio', 'Troubleshoot']],
])('on %s the page %s shows %j and not %j', async (platform, page, shown, absent) => {
  runOn(platform);
  // One stored key serves both shortcut rows: `Control+Super+K` has to read ⌃ ⌘ K on a Mac and
  // Ctrl + Win + K on Windows, and the stored name 'Super' may show on neither.
  showSettings(page, { settings: { dictationKey: 'Control+Super+K' }, answers: ANSWERS });
  // `textContent` joins the text of neighbouring elements, so a phrase is found even where markup
  // splits it.
  const isShown = (text: string) => document.body.textContent.includes(text);
  // Both lists are compared in one go, so a failure names the texts that are missing as well as
  // those that should not be there.
  await waitFor(() => expect([shown.filter(isShown), absent.filter(isShown)]).toEqual([shown, []]));
});

it('shows a login item that macOS still holds back, and the way to allow it', async () => {
  runOn('darwin');
  let requiresApproval = false;
  const { press, callsOf } = showSettings('general', {
    answers: {
      // Reads the variable anew at each call. After the switch is pressed the answer is still
      // `enabled: false`, but now with `requiresApproval: true`.
      getAutoStartEnabled: () => ({ enabled: false, requiresApproval }),
      setAutoStartEnabled(enabled) {
        requiresApproval = enabled;
        return { success: true };
      },
    },
  });
  const toggle = screen.getByRole<HTMLButtonElement>('switch', { name: 'Open Orvane when you log in' });
  // A press on a disabled button does nothing, so the test waits until the switch can be used.
  await waitFor(() => expect(toggle.disabled).toBe(false));
  await press('Open Orvane when you log in', 'switch');
  await press('Open Login Items');
  // `[[]]` is one call without arguments. The switch stays off although the change itself reported
  // success.
  expect([toggle.getAttribute('aria-checked'), callsOf('openLoginItemsSettings')]).toEqual(['false', [[]]]);
});

it('asks macOS once for the screen when the assistant may see it, and says that a relaunch is due', async () => {
  runOn('darwin');
  const { press, callsOf } = showSettings('assistant', {
    answers: {
      ...ANSWERS,
      requestScreenRecordingAccess: () => ({
        granted: true,
        status: 'granted',
        supported: true,
        needsRelaunch: true,
      }),
    },
  });
  await press('Let it see your screen', 'switch');
  await screen.findByText(/Quit and reopen Orvane/);
  screen.getByText('Allowed');
  // One inner list for each call: a single request without arguments, and a single write of
  // `true`.
  expect([callsOf('requestScreenRecordingAccess'), callsOf('setScreenContextEnabled')]).toEqual([
    [[]],
    [[true]],
  ]);
});

it('records the Globe key of a Mac', async () => {
  runOn('darwin');
  // `voiceAgentKey` is left out of these settings, and it is the one that the recording has to
  // fill.
  const { press, service } = showSettings('shortcuts', {
    answers: { updateVoiceAgentHotkey: () => ({ success: true, message: '' }) },
    settings: { dictationKey: 'F8', translationKey: 'F9', meetingKey: 'F10' },
  });
  await press('Set shortcut');
  // The key events are pushed after listening has been switched on, since the recorder has to be
  // ready for them.
  await waitFor(() => expect(service.calls).toContainEqual(['setHotkeyListeningMode', true]));
  // Press and release get an `act` each, so that React has applied the press before the release
  // arrives.
  act(() => service.push('onGlobeKeyPressed'));
  act(() => service.push('onGlobeKeyReleased'));
  await waitFor(() => expect(getSettings().voiceAgentKey).toBe('GLOBE'));
});
