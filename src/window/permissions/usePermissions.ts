/*
 * Gathers the state of the microphone and accessibility permissions, with the functions that
 * request them, into one hook. Both grants live in local storage, so a page starts from the last
 * known answer and effects then correct it. On macOS the system's answer replaces the stored one,
 * and accessibility is polled while it is missing. Elsewhere the check for paste tools can set the
 * accessibility flag, which is why `usePermissions` hands its setter to the helper hooks.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PasteToolsResult } from '../../shared/bridge/textInsertion.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { bridge } from '../bridge/index.ts';
import { logger } from '../logger.ts';
import { useLocalStorage } from '../settings/index.ts';
import type { ShowAlertDialog } from '../ui/kit/dialogs/index.ts';
import { describeMicError } from './describeMicError.ts';
import { openSystemSettings } from './openSystemSettings.ts';

const ACCESSIBILITY_POLL_MS = 2000;
const REFUSALS_BEFORE_TROUBLESHOOTING = 5;

/** Asked without the system's own prompt, which cannot be dismissed. */
const hasAccessibility = (): Promise<boolean> =>
  bridge.checkAccessibilityPermission(true).then(
    (granted) => granted === true,
    () => false,
  );

function useMicPermission(showAlertDialog?: ShowAlertDialog) {
  const { t } = useTranslation();
  const [micPermissionGranted, setMicPermissionGranted] = useLocalStorage('micPermissionGranted', false);
  const [micPermissionError, setError] = useState<string | null>(null);

  // What is stored may be stale after an update or a reset of the system's permissions.
  const askSystem = useEffectEvent(async () => {
    // A failed check becomes null, which leaves the stored value as it was instead of turning it
    // into a refusal.
    const access = await bridge.checkMicrophoneAccess().catch(() => null);
    if (access) setMicPermissionGranted(access.granted);
  });
  useEffect(() => {
    if (bridge.getPlatform() === 'darwin') void askSystem();
  }, []);

  // What was missing may have been plugged in
  useEffect(() => {
    const forget = () => setError(null);
    // `mediaDevices` is undefined in a page without a secure context, hence the optional calls.
    // Both need the same `forget`, or the listener would outlive the component.
    navigator.mediaDevices?.addEventListener('devicechange', forget);
    return () => navigator.mediaDevices?.removeEventListener('devicechange', forget);
  }, []);

  // Keeps the description in state as well, so the error can be shown even where no dialog
  // function was given.
  function fail(title: string, description: string): void {
    setError(description);
    showAlertDialog?.({ title, description });
  }

  async function requestMicPermission(): Promise<void> {
    if (!navigator.mediaDevices?.getUserMedia) {
      return fail(t('hooks.permissions.titles.microphoneUnavailable'), t('hooks.permissions.micUnavailable'));
    }
    setError(null);
    // On macOS the capture fails unless the service has asked the system first.
    await bridge.requestMicrophoneAccess().catch(() => undefined);
    try {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
      // The stream was opened only to make the permission prompt appear. Unless its tracks are
      // stopped, the microphone stays in use.
      for (const track of stream.getTracks()) track.stop();
      setMicPermissionGranted(true);
    } catch (error) {
      void logger.error('Microphone permission denied:', { error: messageOf(error) }, 'permissions');
      // `Object(error)` lets the name be read from whatever was thrown: for null it gives an empty
      // object, whose name is undefined and so counts as unavailable, not refused.
      const isRefused = ['NotAllowedError', 'SecurityError'].includes(Object(error).name);
      const title = isRefused ? 'microphonePermissionRequired' : 'microphoneUnavailable';
      fail(t(`hooks.permissions.titles.${title}`), describeMicError(error, t));
    }
  }

  return { micPermissionGranted, setMicPermissionGranted, micPermissionError, requestMicPermission };
}

function usePasteTools(onAbleToPaste: () => void) {
  const [pasteToolsInfo, setInfo] = useState<PasteToolsResult | null>(null);
  const [isCheckingPasteTools, setChecking] = useState(false);

  async function checkPasteToolsAvailability(): Promise<PasteToolsResult | null> {
    setChecking(true);
    try {
      const tools = await bridge.checkPasteTools();
      setInfo(tools);
      // Windows counts as able to paste without a look at `available`, Linux only when a tool was
      // found. macOS is left out, as its grant comes from the accessibility check.
      if (tools.platform === 'win32' || (tools.platform === 'linux' && tools.available)) onAbleToPaste();
      return tools;
    } catch (error) {
      void logger.error('Failed to check paste tools:', { error: messageOf(error) }, 'permissions');
      return null;
    } finally {
      setChecking(false);
    }
  }

  // The effect event lets the check run once on mount, though the function and its callback are
  // new on each render.
  const check = useEffectEvent(checkPasteToolsAvailability);
  useEffect(() => void check(), []);
  return { pasteToolsInfo, isCheckingPasteTools, checkPasteToolsAvailability };
}

/** macOS tells nobody of a grant, so it is asked for as long as it is missing. Answers whether that takes too long. */
function useAccessibilityWatch(
  isEnabled: boolean,
  granted: boolean,
  setGranted: (granted: boolean) => void,
): boolean {
  const [refusals, setRefusals] = useState(0);
  // Keeps the setter out of the effects' dependencies, so a new setter does not restart the
  // interval and its count.
  const adopt = useEffectEvent(setGranted);

  useEffect(() => {
    // This first answer is adopted even when it is false, so a stored grant that was since
    // withdrawn is dropped and the polling below begins.
    if (isEnabled) void hasAccessibility().then(adopt);
  }, [isEnabled]);

  useEffect(() => {
    if (!isEnabled || granted) return;
    const timer = setInterval(async () => {
      // `hasAccessibility` turns a rejection into false, so a failed call counts as a refusal and
      // the interval goes on.
      if (await hasAccessibility()) adopt(true);
      else setRefusals((count) => count + 1);
    }, ACCESSIBILITY_POLL_MS);
    // Runs when the grant arrives, when watching is switched off and on unmount. Resetting the
    // count makes a later watch start from 0.
    return () => {
      clearInterval(timer);
      setRefusals(0);
    };
  }, [isEnabled, granted]);

  // Five refusals at 2000 ms each make this true after about 10 seconds.
  return refusals >= REFUSALS_BEFORE_TROUBLESHOOTING;
}

/** Whether the application may hear the microphone and type into other programs, and the ways to ask for it. */
export function usePermissions(
  showAlertDialog?: ShowAlertDialog,
  { macAccessibilityChecksEnabled = true } = {},
) {
  const { t } = useTranslation();
  const platform = bridge.getPlatform();
  const microphone = useMicPermission(showAlertDialog);
  const [granted, setGranted] = useLocalStorage('accessibilityPermissionGranted', false);
  const pasteTools = usePasteTools(() => setGranted(true));
  const isWatched = platform === 'darwin' && macAccessibilityChecksEnabled;
  const accessibilityTroubleshooting = useAccessibilityWatch(isWatched, granted, setGranted);

  async function requestAccessibilityPermission(): Promise<void> {
    // On macOS the flag is not set on the user's word: without the grant, the settings open and
    // the watch picks up a later change, if it is enabled.
    if (platform === 'darwin' && !(await hasAccessibility())) {
      return openSystemSettings('accessibility', t, showAlertDialog);
    }
    // Pasting is optional on Linux, so the flag is set whatever the check finds.
    if (platform === 'linux') await pasteTools.checkPasteToolsAvailability();
    setGranted(true);
  }

  return {
    ...microphone,
    ...pasteTools,
    accessibilityPermissionGranted: granted,
    setAccessibilityPermissionGranted: setGranted,
    accessibilityTroubleshooting,
    requestAccessibilityPermission,
    openMicPrivacySettings: () => openSystemSettings('microphone', t, showAlertDialog),
    openSoundInputSettings: () => openSystemSettings('sound', t, showAlertDialog),
  };
}
