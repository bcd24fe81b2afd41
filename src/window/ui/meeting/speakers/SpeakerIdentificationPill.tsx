/*
 * Shows and changes how the running recording handles its speakers. The switch, the expected count
 * and whether the user set that count are read from the recording store, and changes go out
 * through the session setters. Together with the state of the speaker models and the platform,
 * they give one of four states, which picks the heading and decides between a download button and
 * the count stepper. A separate strip shows a spinner and a text for work that goes on after a
 * recording.
 */
import { useTranslation } from 'react-i18next';
import { DEFAULT_EXPECTED_SPEAKER_COUNT, MAX_SPEAKER_COUNT } from '../../../../shared/speakers/constants.ts';
import { bridge } from '../../../bridge/index.ts';
import { useMeetingRecordingStore } from '../../../meetings/recording/meetingRecordingState.ts';
import {
  setSessionDiarizationEnabled,
  setSessionExpectedCount,
} from '../../../meetings/recording/sessionSpeakerConfig.ts';
import { useSpeakerModels } from '../../../meetings/recording/useSpeakerModels.ts';
import { Button, IconButton, Toggle } from '../../kit/controls/index.ts';
import { MinusIcon, PlusIcon, UsersIcon } from '../../kit/icons/index.ts';
import { Spinner } from '../../kit/page/index.ts';

/** What is still being done to a recording that has ended. */
export const WorkingStrip = ({ text }: { text: string }) => (
  <div role="status" className="note-strip">
    <Spinner />
    {text}
  </div>
);

/**
 * Keeps no count of its own: each button asks for the count shown plus or minus one, and the
 * number changes when the caller passes a new one. The buttons stop at 1 and at
 * `MAX_SPEAKER_COUNT`, and a count of 1 is shown as words instead of a digit.
 */
function CountStepper({ count, isChosen }: { count: number; isChosen: boolean }) {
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
      {/* Nobody has to hear a number that he didn't change */}
      <span
        aria-live={isChosen ? 'polite' : undefined}
        className="min-w-4 text-center font-medium text-foreground tabular-nums"
      >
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

/**
 * The keys are the values that `state` can take in the pill, so a new state needs a heading here
 * as well.
 */
const HEADINGS = {
  off: 'notes.speaker.pill.notLabeled',
  unable: 'notes.speaker.pill.noModels',
  afterwards: 'notes.speaker.pill.afterwards',
  now: 'notes.speaker.pill.identifying',
};

/** Whether the running recording tells its speakers apart, and how many it expects. */
export function SpeakerIdentificationPill({ hasParticipants }: { hasParticipants: boolean }) {
  const { t } = useTranslation();
  const isOn = useMeetingRecordingStore((state) => state.sessionDiarizationEnabled);
  const count = useMeetingRecordingStore((state) => state.sessionExpectedCount);
  // Tells a count that the user picked from one that merely stands there, even if both are the
  // same number.
  const isChosen = useMeetingRecordingStore((state) => state.userTouchedStepper);
  const { models, fetchModels } = useSpeakerModels();
  // On Linux the heading says that speakers are told apart afterwards, elsewhere that it happens
  // now. The rest of the pill treats the two alike, except for the hint about an assumed count.
  const whileOn = bridge.getPlatform() === 'linux' ? 'afterwards' : 'now';
  // The switch is asked first, so turned off it reads "off" whatever the models are. Turned on,
  // anything but "ready" gives "unable", and that includes "fetching": the download button then
  // stays in place, disabled and with a spinner, until the models are ready.
  const state = isOn ? (models === 'ready' ? whileOn : 'unable') : 'off';
  // The hint appears only while nothing supports the number: it is the default, there are no
  // participants and the user hasn't chosen it. Choosing the default by hand, say one step up and
  // one back, leaves the count the same but drops the hint, because `isChosen` is then set.
  const isAssumed =
    state === 'now' && count === DEFAULT_EXPECTED_SPEAKER_COUNT && !hasParticipants && !isChosen;
  return (
    <div className="note-strip flex-wrap justify-end gap-x-4">
      <span className="me-auto flex flex-wrap items-center gap-x-2">
        <UsersIcon size={14} className={isOn ? 'text-accent' : undefined} />
        <span className="font-medium text-foreground">{t(HEADINGS[state])}</span>
        {isAssumed && t('notes.speaker.pill.assumedHint')}
      </span>
      {state === 'unable' && (
        <Button
          variant="ghost"
          size="sm"
          className="h-6"
          disabled={models === 'fetching'}
          onClick={fetchModels}
        >
          {models === 'fetching' && <Spinner size={12} />}
          {t('common.download')}
        </Button>
      )}
      {isOn && state !== 'unable' && <CountStepper count={count} isChosen={isChosen} />}
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch is its control */}
      <label className="flex cursor-pointer items-center gap-2">
        {t('notes.speaker.pill.labelToggle')}
        <Toggle
          checked={isOn}
          aria-label={t('notes.speaker.pill.toggleAria')}
          onChange={setSessionDiarizationEnabled}
        />
      </label>
    </div>
  );
}
