/*
 * Carries what the service pushes over the bridge into the meeting recording state: live partial
 * text, speaker count, errors, missing lines and trouble with the system audio. The follow
 * functions subscribe at once and return the unsubscribe functions, which the caller has to run to
 * stop listening. Whether system audio is captured at all is told through settle, so an
 * interruption that comes earlier is held and replayed there, while an earlier report of silence
 * is dropped.
 */
import type { MeetingSystemAudioInterruption } from '../../../shared/bridge/meetingRecords.ts';
import type { RecordingProblem } from '../../../shared/meetings/recordingProblem.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import {
  clampSpeakerCount,
  getMeetingRecordingState,
  setMeetingRecordingError,
  setMeetingRecordingState,
} from './meetingRecordingState.ts';

type Unsubscribe = () => void;

const PARTIAL_OF = { mic: 'micPartial', system: 'systemPartial' } as const;

/** What is being said. A finished line stands in the note. */
export const followLiveText = (): Unsubscribe[] => [
  bridge.onMeetingTranscriptionSegment(({ type, source, text, speaker = null, speakerName = null }) => {
    // A retract leaves the partial text as it is; a finished segment empties it for its source.
    if (type === 'retract') return;
    setMeetingRecordingState({
      [PARTIAL_OF[source]]: type === 'partial' ? text : '',
      ...(source === 'system' && { systemPartialSpeakerId: speaker, systemPartialSpeakerName: speakerName }),
    });
  }),
  bridge.onMeetingSessionSpeakerConfigUpdated(({ expectedCount }) =>
    setMeetingRecordingState({ sessionExpectedCount: clampSpeakerCount(expectedCount) }),
  ),
];

export const followErrors = (): Unsubscribe[] => [
  bridge.onMeetingTranscriptionError((error) => {
    if (error === null) {
      // A null error clears soundNotSaved alone; another error that is showing stays in the state.
      const isOver = getMeetingRecordingState().error === ('soundNotSaved' satisfies RecordingProblem);
      if (isOver) setMeetingRecordingState({ error: null });
      return;
    }
    void logger.error('Meeting transcription stream error', { error }, 'meeting');
    setMeetingRecordingError(error);
  }),
  bridge.onMeetingLinesMissing((linesMissing) => {
    void logger.info('Whether what is said is written down', { linesMissing }, 'meeting');
    setMeetingRecordingState({ linesMissing });
  }),
];

/** Warns of trouble with the others' sound, but only where there is such a sound: that is known late in a start. */
export class SystemAudioWarnings {
  #isCaptured: boolean | undefined;
  /**
   * The latest interruption that came before settle. A resume can clear it, and then settle has
   * nothing to replay.
   */
  #held: MeetingSystemAudioInterruption | null = null;

  follow(): Unsubscribe[] {
    return [
      bridge.onMeetingSystemAudioSilent((report) => {
        if (!this.#isCaptured || getMeetingRecordingState().systemAudioSilentWarning) return;
        void logger.warn('Meeting system audio has produced only silence', report, 'meeting');
        setMeetingRecordingState({ systemAudioSilentWarning: true });
      }),
      bridge.onMeetingSystemAudioInterrupted((interruption) => this.#interrupted(interruption)),
      bridge.onMeetingSystemAudioResumed((report) => {
        // Without a recovered report only a gone_quiet warning counts as over; one with another
        // reason stays.
        const isOver = (warning: { reason: string } | null) =>
          report?.recovered || warning?.reason === 'gone_quiet';
        if (isOver(this.#held)) this.#held = null;
        if (isOver(getMeetingRecordingState().systemAudioInterrupted)) {
          setMeetingRecordingState({ systemAudioInterrupted: null });
        }
      }),
    ];
  }

  settle(isCaptured: boolean): void {
    this.#isCaptured = isCaptured;
    // The flag has to be set before this call, or #interrupted would put the interruption on hold
    // again.
    if (this.#held) this.#interrupted(this.#held);
  }

  #interrupted(interruption: MeetingSystemAudioInterruption): void {
    // Undefined means not known yet, so it is held; false means no such sound, so it is dropped.
    this.#held = this.#isCaptured === undefined ? interruption : null;
    if (!this.#isCaptured) return;
    void logger.warn('Meeting system audio was interrupted', interruption, 'meeting');
    setMeetingRecordingState(({ systemAudioInterruptedNonce }) => ({
      systemAudioInterrupted: { recovering: interruption.recovering === true, reason: interruption.reason },
      systemAudioInterruptedNonce: systemAudioInterruptedNonce + 1,
    }));
  }
}
