import { useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProviderConnectionSettings } from '../../../../shared/bridge/cloudSpeech.ts';
import { withLikelyScheme } from '../../../../shared/config/urlUtils.ts';
import { useConnectionTest } from '../../../onboarding/useConnectionTest.ts';
import type { PickerAction } from './PickerFooter.tsx';

type Server = Required<Pick<ProviderConnectionSettings, 'baseUrl'>> &
  Pick<ProviderConnectionSettings, 'model' | 'apiKey'>;

/**
 * Moves a job to a speech server of the user's own once that has answered, perhaps under a longer address than was
 * typed. Where it doesn't answer, a second press moves the job all the same: it may be off at the moment.
 */
export function useServerTest(server: Server, label: string, use: (address: string) => void) {
  const { t } = useTranslation();
  const { baseUrl } = server;
  const [opened] = useState(baseUrl);
  const { test, run } = useConnectionTest({ scope: 'transcription', provider: 'custom', ...server });
  const isTesting = test.status === 'testing';
  const moveToProven = useEffectEvent(() => {
    if (test.status === 'success') use(test.proven.baseUrl ?? baseUrl);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each test that ends
  useEffect(() => moveToProven(), [test]);

  const action: PickerAction = {
    label: isTesting ? t('onboarding.rehaul.provider.testing') : label,
    apply:
      !isTesting &&
      baseUrl.trim() !== '' &&
      (() => (test.status === 'error' ? use(withLikelyScheme(baseUrl)) : void run())),
    staysOpen: true,
  };
  return { action, isEdited: baseUrl !== opened, error: test.status === 'error' && test.message };
}
