import { useTranslation } from 'react-i18next';
import { openSettings } from '../../panel/panelNavigation.ts';
import { useSettingsStore } from '../../settings/index.ts';
import { buildJobLanes, laneWarningText } from '../../settings/jobs/jobLanes.ts';
import { classNames } from '../kit/classNames.ts';
import { Button } from '../kit/controls/Button.tsx';
import { WarningText } from '../kit/texts/index.ts';

interface ModelNoticeProps {
  className?: string;
  /** Spoken questions have a model of their own, and take the chat's where that is missing. */
  isSpoken?: boolean;
  onChoose?(): void;
}

/** Says before the first question why nobody would answer it. */
export function ModelNotice({ className, isSpoken = false, onChoose }: ModelNoticeProps) {
  const { t } = useTranslation();
  const { agent, chat } = buildJobLanes(useSettingsStore());
  const { warning } = isSpoken && agent.where.kind !== 'off' && !agent.warning ? agent : chat;
  if (!warning) return null;
  return (
    <div className={classNames('flex flex-wrap items-center gap-3', className)}>
      <WarningText>{laneWarningText(warning, t)}</WarningText>
      <Button variant="outline" size="sm" onClick={onChoose ?? (() => openSettings('agentMode'))}>
        {t('settingsView.picker.title')}
      </Button>
    </div>
  );
}
