import { useEffect, useState } from 'react';
import type { HotkeyModeInfo as ServiceAnswer } from '../../shared/bridge/hotkeys.ts';
import { bridge } from '../bridge/index.ts';
import { logger } from '../logger.ts';

export interface HotkeyModeInfo extends Omit<ServiceAnswer, 'isUsingGnome' | 'isUsingKDE'> {
  /** Only on Hyprland: whether its hotkeys outlive a reload of the user's configuration. */
  hyprlandConfigStatus: { canWrite: boolean; path: string } | null;
  /** Until the service has answered, the rest is a hopeful guess. */
  loaded: boolean;
}

const DEFAULT_INFO: HotkeyModeInfo = {
  isUsingNativeShortcut: false,
  isUsingHyprland: false,
  supportsPushToTalk: true,
  pushToTalkUnavailableReason: null,
  hyprlandConfigStatus: null,
  loaded: false,
};

/** How this desktop binds hotkeys, and whether this one, or the present one, can be held to talk. */
export function useHotkeyModeInfo(scope: string, hotkey?: string): HotkeyModeInfo {
  const [info, setInfo] = useState(DEFAULT_INFO);
  useEffect(() => {
    let stale = false;
    askModeInfo(hotkey).then(
      (answer) => {
        if (!stale) setInfo(answer);
      },
      (error) => logger.error('Failed to check hotkey mode', error, scope),
    );
    return () => {
      stale = true;
    };
  }, [scope, hotkey]);
  return info;
}

async function askModeInfo(hotkey: string | undefined): Promise<HotkeyModeInfo> {
  const { isUsingGnome: _, isUsingKDE: __, ...info } = await bridge.getHotkeyModeInfo(hotkey);
  const hyprlandConfigStatus = info.isUsingHyprland ? await bridge.getHyprlandConfigStatus() : null;
  return { ...info, hyprlandConfigStatus, loaded: true };
}
