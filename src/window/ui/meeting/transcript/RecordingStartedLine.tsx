import { useTranslation } from 'react-i18next';
import { formatTimeOfDay } from '../../../meetings/note/noteHeading.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { ConsentIcon } from '../../kit/icons/index.ts';

export function RecordingStartedLine({ startedAtMs }: { startedAtMs: number | null }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const started =
    startedAtMs !== null &&
    t('notes.transcript.recordingStarted', { time: formatTimeOfDay(startedAtMs, locale) });
  return (
    <p className="flex gap-1.5 py-1 text-muted-foreground text-xs">
      <ConsentIcon size={13} className="mt-px flex-none" />
      {[started, t('notes.speaker.consentNotice')].filter(Boolean).join(' · ')}
    </p>
  );
}
