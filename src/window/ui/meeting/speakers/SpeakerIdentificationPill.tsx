import { useTranslation } from 'react-i18next';
import { DEFAULT_EXPECTED_SPEAKER_COUNT, MAX_SPEAKER_COUNT } from '../../../../shared/speakers/constants.ts';
import { useMeetingRecordingStore } from '../../../meetings/recording/meetingRecordingState.ts';
import {
  setSessionDiarizationEnabled,
  setSessionExpectedCount,
} from '../../../meetings/recording/sessionSpeakerConfig.ts';
import { IconButton, Toggle } from '../../kit/controls/index.ts';
import { MinusIcon, PlusIcon, UsersIcon } from '../../kit/icons/index.ts';
import { Spinner } from '../../kit/page/index.ts';

export function FinalizingSpeakersPill() {
  const { t } = useTranslation();
  return (
    <div role="status" className="note-strip">
      <Spinner />
      {t('notes.speaker.pill.finalizing')}
    </div>
  );
}

function CountStepper({ count }: { count: number }) {
  const { t } = useTranslation();
  return (
    <span className="flex items-center gap-0.5">
      <span className="me-1">{t('notes.speaker.pill.speakersLabel')}</span>
      <IconButton
        label={t('notes.speaker.pill.decAria')}
        className="size-6"
        disabled={count <= 1}
        onClick={() => setSessionExpectedCount(count - 1)}
      >
        <MinusIcon size={13} />
      </IconButton>
      <span aria-live="polite" className="min-w-4 text-center font-medium text-foreground tabular-nums">
        {count === 1 ? t('notes.speaker.pill.justYou') : count}
      </span>
      <IconButton
        label={t('notes.speaker.pill.incAria')}
        className="size-6"
        disabled={count >= MAX_SPEAKER_COUNT}
        onClick={() => setSessionExpectedCount(count + 1)}
      >
        <PlusIcon size={13} />
      </IconButton>
    </span>
  );
}

/** Whether the running recording tells its speakers apart, and how many it expects. */
export function SpeakerIdentificationPill({ hasParticipants }: { hasParticipants: boolean }) {
  const { t } = useTranslation();
  const isOn = useMeetingRecordingStore((state) => state.sessionDiarizationEnabled);
  const count = useMeetingRecordingStore((state) => state.sessionExpectedCount);
  const isChosen = useMeetingRecordingStore((state) => state.userTouchedStepper);
  const isAssumed = isOn && count === DEFAULT_EXPECTED_SPEAKER_COUNT && !hasParticipants && !isChosen;
  return (
    <div className="note-strip flex-wrap gap-x-4">
      <span className="me-auto flex flex-wrap items-center gap-x-2">
        <UsersIcon size={14} className={isOn ? 'text-accent' : undefined} />
        <span className="font-medium text-foreground">
          {t(isOn ? 'notes.speaker.pill.identifying' : 'notes.speaker.pill.notLabeled')}
        </span>
        {isAssumed && t('notes.speaker.pill.assumedHint')}
      </span>
      {isOn && <CountStepper count={count} />}
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch is its control */}
      <label className="flex cursor-pointer items-center gap-2">
        {t('notes.speaker.pill.labelToggle')}
        <Toggle
          size="sm"
          checked={isOn}
          aria-label={t('notes.speaker.pill.toggleAria')}
          onChange={setSessionDiarizationEnabled}
        />
      </label>
    </div>
  );
}
