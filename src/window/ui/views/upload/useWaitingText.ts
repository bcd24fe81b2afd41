import { useTranslation } from 'react-i18next';
import { useMeetingRecordingStore } from '../../../meetings/recording/meetingRecordingState.ts';
import { useDelayedFlag } from '../../kit/useDelayedFlag.ts';

/** A free line takes a job at once. */
const SHORT_WAIT_MS = 1500;

/** Local models work for one recording at a time. Says what a job waits for that has not begun, else null. */
export function useWaitingText(hasNotBegun: boolean): string | null {
  const { t } = useTranslation();
  const isRecording = useMeetingRecordingStore((recording) => recording.isRecording);
  if (!useDelayedFlag(hasNotBegun, SHORT_WAIT_MS)) return null;
  return t(isRecording ? 'notes.upload.waitsForRecording' : 'notes.upload.waitsForTranscript');
}
