import { useEffect, useEffectEvent } from 'react';
import { useScreenRecordingPermission } from '../permissions/useScreenRecordingPermission.ts';
import { getSettings, useSettingsStore } from '../settings/index.ts';
import type { OnboardingProgress } from './useOnboardingSession.ts';

export type ScreenContextChoice = ReturnType<typeof useScreenContextChoice>;

/** Switches the assistant's screen context on as soon as the system allows it, which may be after a relaunch. */
export function useScreenContextChoice({ session, change }: Pick<OnboardingProgress, 'session' | 'change'>) {
  const { granted, needsRelaunch, isMacOS, request } = useScreenRecordingPermission();
  const enabled = useSettingsStore((settings) => settings.voiceAgentScreenContext);
  const isDue = granted && (session.screenContextRequested || (isMacOS && !enabled));

  const enable = useEffectEvent(() => {
    change({ screenContextRequested: false });
    getSettings().setVoiceAgentScreenContext(true);
  });
  useEffect(() => {
    if (isDue) enable();
  }, [isDue]);

  return {
    enabled,
    granted,
    needsRelaunch,
    request(): Promise<boolean> {
      change({ screenContextRequested: true });
      return request();
    },
  };
}
