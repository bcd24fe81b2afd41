import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { parseHotkeyList, serializeHotkeyList } from '../../shared/hotkeys/hotkeyList.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { bridge } from '../bridge/index.ts';
import {
  recommendedDictationHotkeys,
  resolveInitialDictationHotkey,
} from '../hotkeys/firstDictationHotkey.ts';
import { getDefaultHotkey, useHotkeyRegistration } from '../hotkeys/index.ts';
import { logger } from '../logger.ts';
import { getSettings, useSettingsStore } from '../settings/index.ts';
import type { OnboardingProgress } from './useOnboardingSession.ts';

export type FirstHotkey = ReturnType<typeof useFirstHotkey>;

/** A desktop may be unable to bind the default of its platform. */
function useEffectiveDefaultHotkey(): string {
  const [hotkey, setHotkey] = useState(getDefaultHotkey);
  useEffect(() => {
    bridge.getEffectiveDefaultHotkey().then(
      (answer) => {
        const [first] = typeof answer === 'string' ? parseHotkeyList(answer) : [];
        if (first) setHotkey(first);
      },
      (error) =>
        logger.warn('Failed to read effective default hotkey', { error: messageOf(error) }, 'onboarding'),
    );
  }, []);
  return hotkey;
}

/** Further hotkeys that the user added elsewhere stay. */
const withSavedDictationHotkeys = (hotkey: string): string =>
  serializeHotkeyList([hotkey, ...parseHotkeyList(getSettings().dictationKey).slice(1)]);

async function fallBackToTapping(hotkey: string): Promise<void> {
  if (getSettings().activationMode !== 'push') return;
  const info = await bridge.getHotkeyModeInfo(hotkey).catch(() => null);
  if (info?.supportsPushToTalk === false) getSettings().setActivationMode('tap');
}

/** The dictation hotkey that the first run offers, or that the user chose in its place. */
export function useFirstHotkey({ session, remember }: Pick<OnboardingProgress, 'session' | 'remember'>) {
  const { t } = useTranslation();
  const platform = bridge.getPlatform();
  const platformDefault = getDefaultHotkey();
  const effectiveDefault = useEffectiveDefaultHotkey();
  const savedHotkey = useSettingsStore(({ dictationKey }) => parseHotkeyList(dictationKey)[0] ?? '');
  const confirmed = session.resume.dictationHotkeyConfirmed;
  const [wasRefused, setRefused] = useState(false);
  const refusal = useRef<string | null>(null);

  const initial = resolveInitialDictationHotkey({ platform, savedHotkey, platformDefault, confirmed });
  const offered = !confirmed && initial === platformDefault ? effectiveDefault : initial;
  const hotkey = wasRefused ? '' : offered;

  const { registerHotkey, isRegistering } = useHotkeyRegistration({
    onSuccess(list) {
      getSettings().setDictationKey(list);
      remember({ dictationHotkeyConfirmed: true });
    },
    onError(message) {
      refusal.current = message;
    },
  });

  return {
    /** Empty after a refusal, until another one is confirmed. */
    hotkey,
    recommended: recommendedDictationHotkeys(platform, effectiveDefault),
    isRegistering,
    register: () => registerHotkey(withSavedDictationHotkeys(hotkey)),

    /** Answers why the hotkey cannot be had, or null. */
    async confirm(wanted: string): Promise<string | null> {
      await fallBackToTapping(wanted);
      refusal.current = null;
      const isBound = await registerHotkey(withSavedDictationHotkeys(wanted));
      setRefused(!isBound);
      if (isBound) return null;
      remember({ dictationHotkeyConfirmed: false });
      return refusal.current ?? t('onboarding.rehaul.hotkey.inUse');
    },
  };
}
