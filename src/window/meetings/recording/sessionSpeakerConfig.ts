/*
 * Applies the user's speaker settings to the running recording. A change goes into the recording
 * state and to the recorded note at once, and reaches the service after a delay that starts again
 * with each change. The delayed push reads the state when it fires, so three clicks 100 ms apart
 * send one config with the last values.
 */
import type { NoteUpdates } from '../../../shared/bridge/noteRecords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import {
  clampSpeakerCount,
  getMeetingRecordingState,
  setMeetingRecordingState,
} from './meetingRecordingState.ts';

/** A stepper is clicked several times in a row. */
const PUSH_DELAY_MS = 150;

let pendingPush: ReturnType<typeof setTimeout> | undefined;

const logFailure = (error: unknown) =>
  logger.warn('Speaker settings of the recording were not saved', { error: messageOf(error) }, 'meeting');

/**
 * Drops a push that is still waiting. With none waiting it does nothing, as clearTimeout ignores
 * undefined and spent timers.
 */
export const cancelSpeakerConfigPush = (): void => clearTimeout(pendingPush);

function pushConfig(): void {
  const { sessionDiarizationEnabled, sessionExpectedCount, userTouchedStepper } = getMeetingRecordingState();
  const config = {
    enabled: sessionDiarizationEnabled,
    expectedCount: sessionExpectedCount,
    countIsExplicit: userTouchedStepper,
  };
  bridge.setMeetingSessionSpeakerConfig(config).catch(logFailure);
}

function tellServiceAndNote(updates: NoteUpdates): void {
  const { recordingNoteId } = getMeetingRecordingState();
  cancelSpeakerConfigPush();
  pendingPush = setTimeout(pushConfig, PUSH_DELAY_MS);
  if (recordingNoteId !== null) bridge.updateNote(recordingNoteId, updates).catch(logFailure);
}

export function setSessionDiarizationEnabled(enabled: boolean): void {
  setMeetingRecordingState({ sessionDiarizationEnabled: enabled });
  tellServiceAndNote({ diarization_enabled: enabled ? 1 : 0 });
}

export function setSessionExpectedCount(count: number): void {
  // Clamped here so that the state and the note get the same number.
  const sessionExpectedCount = clampSpeakerCount(count);
  setMeetingRecordingState({ sessionExpectedCount, userTouchedStepper: true });
  tellServiceAndNote({ expected_speaker_count: sessionExpectedCount });
}
