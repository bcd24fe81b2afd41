import { useTranslation } from 'react-i18next';
import { formatClockTime } from '../../../../shared/home/formats.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { ConsentIcon } from '../../kit/icons/index.ts';

export function RecordingStartedLine({ startedAtMs }: { startedAtMs: number | null }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const started =
    startedAtMs !== null &&
    t('notes.transcript.recordingStarted', { time: formatClockTime(startedAtMs, locale) });
  return (
    <p className="flex gap-1.5 py-1 text-muted-foreground text-xs">
      <ConsentIcon size={13} className="mt-px flex-none" />
      {[started, t('notes.speaker.consentNotice')].filter(Boolean).join(' · ')}
    </p>
  );
}
