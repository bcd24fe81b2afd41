import { useTranslation } from 'react-i18next';
import { openSettings } from '../../../panel/panelNavigation.ts';
import { lacksModel } from '../../../settings/jobs/jobLanes.ts';
import { useJobLanes } from '../../../settings/jobs/useJobLanes.ts';
import { Button } from '../../kit/controls/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import { HotkeyBadge } from '../HotkeyBadge.tsx';

/** Before the first dictation: the key that starts it, or the way to what it still lacks. */
export function FirstStep({ hotkeys }: { hotkeys: string }) {
  const { t } = useTranslation();
  const { warning } = useJobLanes().dictation;
  if (!warning) {
    return (
      <p className="flex items-center gap-2 kit-note">
        <RichTranslation
          text="controlPanel.history.pressToStart"
          nodes={{ hotkey: <HotkeyBadge hotkey={hotkeys} size="md" /> }}
        />
      </p>
    );
  }
  return lacksModel(warning) ? (
    <Button onClick={() => openSettings('models')}>{t('onboarding.finish.getModel')}</Button>
  ) : (
    <Button onClick={() => openSettings('transcription')}>
      {t('controlPanel.history.failedCtaSettings')}
    </Button>
  );
}
