import { useEffect } from 'react';
import { messageOf } from '../../../../shared/messageOf.ts';
import { bridge } from '../../../bridge/index.ts';
import { logger } from '../../../logger.ts';
import { requestMeetingRecordingAutoEnd } from '../../../meetings/recording/meetingRecordingRequest.ts';
import { setMeetingRecordingState } from '../../../meetings/recording/meetingRecordingState.ts';
import {
  getMeetingMicAnalyser,
  onRecordingFinalized,
  prewarmMeetingPcmWorklet,
  stopMeetingRecording,
  useMeetingRecordingStore,
} from '../../../meetings/recording/meetingRecordingStore.ts';
import { useRecordingNotices } from '../../../meetings/recording/useRecordingNotices.tsx';
import { usePanelShown } from '../../../panel/usePanelShown.ts';
import { queueNoteAutoTitle } from '../../../reasoning/noteActions/index.ts';
import { analyserRms } from '../../../recording/audio/audioLevel.ts';
import { ConsentHost } from './ConsentHost.tsx';
import { MeetingPill } from './MeetingPill.tsx';
import { SwitchRecordingDialog } from './SwitchRecordingDialog.tsx';

/** Often enough for a meter, and seldom enough to run beside a video call. */
const LEVEL_EVERY_MS = 150;

function logFailedAutoEnd(error: unknown, sessionId: string): void {
  const details = { error: messageOf(error), sessionId };
  void logger.error('Meeting auto-end stop failed; recording is still running', details, 'meeting');
}

const followAutoEnd = () =>
  bridge.onMeetingAutoEndRequested((request) =>
    requestMeetingRecordingAutoEnd(request, stopMeetingRecording, logFailedAutoEnd),
  );

const titleFinishedRecordings = () =>
  onRecordingFinalized(({ noteId, startedAt }) => void queueNoteAutoTitle(noteId, 'recording', startedAt));

function measureMicrophone(): () => void {
  const samples = { current: null };
  let level = 0;
  const timer = setInterval(() => {
    const analyser = getMeetingMicAnalyser();
    if (!analyser) return;
    level = (level + analyserRms(analyser, samples)) / 2;
    setMeetingRecordingState({ currentMicLevel: Math.min(1, level) });
  }, LEVEL_EVERY_MS);
  return () => {
    clearInterval(timer);
    setMeetingRecordingState({ currentMicLevel: 0 });
  };
}

/** Looks after a running meeting, whichever view is open. */
export function MeetingRecordingController() {
  const isRecording = useMeetingRecordingStore((state) => state.isRecording);
  const isWatched = usePanelShown() && isRecording;
  useRecordingNotices();
  useEffect(() => void prewarmMeetingPcmWorklet(), []);
  useEffect(followAutoEnd, []);
  useEffect(titleFinishedRecordings, []);
  useEffect(() => (isWatched ? measureMicrophone() : undefined), [isWatched]);
  return (
    <>
      <ConsentHost />
      <SwitchRecordingDialog />
      {isRecording && <MeetingPill />}
    </>
  );
}
