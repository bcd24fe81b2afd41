import { useEffect, useRef } from 'react';
import { bridge } from '../../bridge/index.ts';
import { useSettingsStore } from '../../settings/index.ts';

const HIDE_AFTER_MS = 500;

/** With the setting on, a pill that has nothing to show goes away, and comes back for a meeting that is recorded. */
export function useAutoHide(isAtRest: boolean, isMeetingRecorded: boolean): void {
  const enabled = useSettingsStore((settings) => settings.floatingIconAutoHide);
  const wasEnabled = useRef(enabled);

  useEffect(
    () =>
      bridge.onFloatingIconAutoHideChanged((floatingIconAutoHide) =>
        useSettingsStore.setState({ floatingIconAutoHide }),
      ),
    [],
  );

  useEffect(() => {
    const switchedOff = wasEnabled.current && !enabled;
    wasEnabled.current = enabled;
    if (switchedOff) void bridge.showDictationPanel();
    if (enabled && isMeetingRecorded) void bridge.showDictationPanel();
    if (!enabled || !isAtRest || isMeetingRecorded) return;
    const timer = setTimeout(() => void bridge.hideWindow(), HIDE_AFTER_MS);
    return () => clearTimeout(timer);
  }, [enabled, isAtRest, isMeetingRecorded]);
}
