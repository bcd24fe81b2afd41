/*
 * Runs the permission hooks against a fake service and a faked `navigator.platform`, since both
 * decide which branch a hook takes. `on` sets up that world and registers its own cleanup, so it
 * must be called before a hook is rendered. The cases cover the wording of microphone errors, the
 * macOS accessibility watch, the optional paste tool on Linux and the ways to ask for system
 * audio.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { i18n } from '../settings/index.ts';
import { describeMicError } from './describeMicError.ts';
import { needsLinuxPasteToolGuidance } from './linuxPasteTools.ts';
import { usePermissions } from './usePermissions.ts';
import { useSystemAudioPermission } from './useSystemAudioPermission.ts';

function on(platform: string, answers: Parameters<typeof fakeService>[0]) {
  const system = vi.spyOn(navigator, 'platform', 'get').mockReturnValue(platform);
  const service = fakeService(answers);
  // Clears what an earlier test stored, so a test that needs a stored value has to write it after
  // calling `on`.
  localStorage.clear();
  onTestFinished(() => {
    system.mockRestore();
    service.stop();
    vi.useRealTimers();
  });
  return service;
}

// The second case shows that a message is matched whatever its letter case. An object without name
// or message becomes "Unknown error", while a bare string gets the sentence without any detail.
it.each([
  [{ name: 'NotAllowedError' }, 'Permission was denied. Open your system privacy settings and allow Orvane.'],
  [
    { message: 'Device NOT AVAILABLE' },
    'No active audio input was found. Pick a microphone in your system sound settings.',
  ],
  [{}, 'Microphone access failed: Unknown error. Select a different input device and try again.'],
  ['broken', 'Microphone access failed. Please try again.'],
])('explains the failure %j', (error, text) => {
  expect(describeMicError(error, i18n.t, 'linux')).toBe(text);
});

it('on a Mac, trusts the system over what is stored, and watches for accessibility until it is granted', async () => {
  let isTrusted = false;
  on('MacIntel', {
    checkMicrophoneAccess: () => ({ granted: false, status: 'denied' }),
    checkAccessibilityPermission: () => isTrusted,
  });
  localStorage.setItem('micPermissionGranted', 'true');
  // Must precede the render, because the hook starts its interval in an effect and would otherwise
  // take the real timer.
  vi.useFakeTimers();
  const { result } = renderHook(() => usePermissions());
  // 10 000 ms hold five polls of 2000 ms, all refused, which is just enough for troubleshooting to
  // be reported.
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(result.current).toMatchObject({
    micPermissionGranted: false,
    accessibilityPermissionGranted: false,
    accessibilityTroubleshooting: true,
  });
  isTrusted = true;
  // One more poll finds the grant. That ends the watch, and its cleanup sets the refusals back to
  // 0, so troubleshooting goes away too.
  await act(() => vi.advanceTimersByTimeAsync(2000));
  expect(result.current).toMatchObject({
    accessibilityPermissionGranted: true,
    accessibilityTroubleshooting: false,
  });
});

it('on Linux, lets the user go on without a paste tool, but says that one is missing', async () => {
  const tools = { platform: 'linux', available: false, method: null, requiresPermission: false } as const;
  on('Linux', { checkPasteTools: () => tools });
  const { result } = renderHook(() => usePermissions());
  await act(() => result.current.requestAccessibilityPermission());
  expect(result.current).toMatchObject({ accessibilityPermissionGranted: true, pasteToolsInfo: tools });
  // A wlroots desktop still needs guidance although its tool is available; the plain available
  // case does not.
  const others = [
    { ...tools, available: true, isWlroots: true },
    { ...tools, available: true },
  ];
  expect([tools, ...others].map(needsLinuxPasteToolGuidance)).toEqual([true, true, false]);
});

it.each([
  ['loopback', true, false],
  ['native', false, true],
  ['unsupported', false, false],
] as const)('asks the user for system audio only where that helps: %s', async (mode, granted, isAsked) => {
  const service = on('Linux', {
    checkSystemAudioAccess: () => ({ mode, granted, status: 'unknown' }),
    requestSystemAudioAccess: () => ({ mode, granted: true, status: 'granted' }),
  });
  const { result } = renderHook(useSystemAudioPermission);
  // Loopback answers true from the check alone, native only after the user was asked, and
  // unsupported answers false without asking.
  expect(await act(() => result.current.request())).toBe(mode !== 'unsupported');
  expect(service.calls.some(([name]) => name === 'requestSystemAudioAccess')).toBe(isAsked);
});
