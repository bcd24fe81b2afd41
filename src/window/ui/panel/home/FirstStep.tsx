import { useTranslation } from 'react-i18next';
import { usePendingLocalModelSelections } from '../../../onboarding/pendingLocalModels.ts';
import { openSettings } from '../../../panel/panelNavigation.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import { lacksModel } from '../../../settings/jobs/jobLanes.ts';
import { useJobLanes } from '../../../settings/jobs/useJobLanes.ts';
import { Button } from '../../kit/controls/index.ts';
import { HotkeyBadge } from '../HotkeyBadge.tsx';

/** Before the first dictation: the key that starts it, or the way to what it still lacks. */
export function FirstStep({ hotkeys }: { hotkeys: string }) {
  const { t } = useTranslation();
  const { warning } = useJobLanes().dictation;
  const isModelComing = usePendingLocalModelSelections().dictation !== undefined;
  const isHeld = useSettingsStore(({ activationMode }) => activationMode === 'push');
  if (!warning) {
    return (
      <p className="flex items-center gap-2 kit-note">
        <HotkeyBadge hotkey={hotkeys} size="md" />
        {t(isHeld ? 'onboarding.finish.dictateHold' : 'onboarding.finish.dictateTap')}
      </p>
    );
  }
  if (isModelComing) return <p className="kit-note">{t('onboarding.finish.localPending')}</p>;
  return lacksModel(warning) ? (
    <Button onClick={() => openSettings('models')}>{t('onboarding.finish.getModel')}</Button>
  ) : (
    <Button onClick={() => openSettings('transcription')}>
      {t('controlPanel.history.failedCtaSettings')}
    </Button>
  );
}
