import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../shared/messageOf.ts';
import { bridge } from '../bridge/index.ts';
import { logger } from '../logger.ts';
import { flushPendingSecretWrites } from '../settings/index.ts';
import { trackTelemetry } from '../telemetry/index.ts';
import {
  endLocalSetup,
  hasPendingLocalModelSelections,
  markLocalSetupPending,
  takePendingLocalModelSelection,
} from './pendingLocalModels.ts';
import type { OnboardingSession } from './session.ts';
import { useFirstHotkey } from './useFirstHotkey.ts';
import { useOnboardingSession } from './useOnboardingSession.ts';
import { useScreenContextChoice } from './useScreenContextChoice.ts';

export type OnboardingFlowState = ReturnType<typeof useOnboardingFlow>;

const SETUPS = {
  cloud: { setupMode: 'local', cloudSetupRequested: true, selfHostedRequested: false },
  local: { setupMode: 'local', cloudSetupRequested: false, selfHostedRequested: false },
  provider: { setupMode: 'byok', cloudSetupRequested: false, selfHostedRequested: false },
  server: { setupMode: 'byok', cloudSetupRequested: false, selfHostedRequested: true },
} satisfies Record<string, Partial<OnboardingSession>>;

export type Setup = keyof typeof SETUPS;

async function handOver({ setupMode }: OnboardingSession): Promise<void> {
  await flushPendingSecretWrites();
  await bridge.saveAllKeysToEnv();
  await bridge.setOnboardingWindowMode('restore');
  if (setupMode === 'local' && hasPendingLocalModelSelections()) markLocalSetupPending();
  else endLocalSetup();
}

const countedMode = ({ setupMode, selfHostedRequested }: OnboardingSession) => {
  if (setupMode !== 'byok') return 'local';
  return selfHostedRequested ? 'self_hosted' : 'byok';
};

/** The first run as a whole: its record, the hotkey, the window's frame, and its end. */
export function useOnboardingFlow(onComplete: () => void) {
  const { t } = useTranslation();
  const progress = useOnboardingSession();
  const { session, step } = progress;
  const hotkey = useFirstHotkey(progress);
  const screenContext = useScreenContextChoice(progress);
  const [notice, setNotice] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  const isRunning = useRef(false);
  const isCompact = step === 'permissions';

  useEffect(() => void bridge.setOnboardingWindowMode(isCompact ? 'compact' : 'expanded'), [isCompact]);

  const enter = useEffectEvent((_step: string) => {
    setNotice(null);
    if (bridge.getPlatform() === 'darwin') bridge.markMacAccessibilityFeaturesReady();
  });
  useEffect(() => enter(step), [step]);

  /** Binds the hotkey once more first: another program may have taken it meanwhile. */
  async function withHotkey(proceed: () => unknown): Promise<void> {
    if (isRunning.current) return;
    isRunning.current = true;
    setBusy(true);
    setNotice(null);
    try {
      if (await hotkey.register()) await proceed();
      else setNotice(t('onboarding.hotkey.couldNotRegisterDescription'));
    } catch (error) {
      void logger.error('Failed to finish onboarding', { error: messageOf(error) }, 'onboarding');
      setNotice(t('common.unknownError'));
    }
    isRunning.current = false;
    setBusy(false);
  }

  return {
    ...progress,
    hotkey,
    screenContext,
    isCompact,
    isBusy: isBusy || hotkey.isRegistering,
    notice,
    leaveHotkeyStep: () => withHotkey(progress.goOn),

    chooseSetupMode(setup: Setup): void {
      // A download that ends later must not undo this choice.
      if (SETUPS[setup].setupMode === 'byok') endLocalSetup();
      if (setup === 'cloud') takePendingLocalModelSelection('assistant');
      progress.goOn({ ...SETUPS[setup], localSetupPending: false });
    },

    finish: () =>
      withHotkey(async () => {
        await handOver(session);
        progress.clear();
        trackTelemetry('onboarding_completed', { setup_mode: countedMode(session) });
        onComplete();
      }),
  };
}
