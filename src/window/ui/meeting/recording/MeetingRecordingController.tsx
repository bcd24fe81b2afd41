/*
 * Keeps the work around a recording going: it measures the microphone, ends a meeting on request,
 * titles finished recordings and resumes a lost one. Most of this is effects that subscribe at
 * mount and hand their unsubscribe function back to React. The measured level goes into the
 * recording store, from which the meters read it. What it draws is the consent prompts, the switch
 * question and, during a recording, the pill.
 */
import { useEffect, useEffectEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../../shared/messageOf.ts';
import { bridge } from '../../../bridge/index.ts';
import { inBackground } from '../../../inBackground.ts';
import { logger } from '../../../logger.ts';
import { followFinalTranscripts } from '../../../meetings/insights/useMeetingInsights.ts';
import { requestMeetingRecordingAutoEnd } from '../../../meetings/recording/autoEnd.ts';
import { setMeetingRecordingState } from '../../../meetings/recording/meetingRecordingState.ts';
import {
  getActiveMeetingSessionId,
  getMeetingMicAnalyser,
  holdMicrophoneForScreenReader,
  onRecordingFinalized,
  prewarmMeetingPcmWorklet,
  stopMeetingRecording,
  useMeetingRecordingStore,
} from '../../../meetings/recording/meetingRecordingStore.ts';
import { useRecordingNotices } from '../../../meetings/recording/useRecordingNotices.tsx';
import { resumeLostRecording } from '../../../notes/startNoteRecording.ts';
import { usePanelShown } from '../../../panel/usePanelShown.ts';
import { queueNoteAutoTitle } from '../../../reasoning/noteActions/index.ts';
import { analyserRms } from '../../../recording/audio/audioLevel.ts';
import { useToast } from '../../kit/toasts/index.ts';
import { ConsentHost } from './ConsentHost.tsx';
import { MeetingPill } from './MeetingPill.tsx';
import { SwitchRecordingDialog } from './SwitchRecordingDialog.tsx';

/** Often enough for a meter, and seldom enough to run beside a video call. */
const LEVEL_EVERY_MS = 150;

function logFailedAutoEnd(error: unknown, sessionId: string): void {
  const details = { error: messageOf(error), sessionId };
  void logger.error('Meeting auto-end stop failed; recording is still running', details, 'meeting');
}

/**
 * Counted from the first press after the notice, not from its appearance.
 */
const READ_MS = 8000;

/** Whoever presses anything in this window sees what it shows. */
function afterNextPress(act: () => void): void {
  // One signal serves both listeners, so the first press of either kind removes the two and `act`
  // runs once. Capturing at the window hears a press even if an element further in stops its
  // propagation.
  const listening = new AbortController();
  const pressed = () => {
    listening.abort();
    act();
  };
  for (const event of ['pointerdown', 'keydown'])
    addEventListener(event, pressed, { capture: true, signal: listening.signal });
}

/** Nobody watches the recorder of a call that has ended, so the notice stays until they do, or record again. */
function useAutoEnd(isRecording: boolean): void {
  const { t } = useTranslation();
  const { toast, dismiss } = useToast();
  const notices = useRef<string[]>([]);
  // An effect event, so the subscription below is made once and still uses the current `t` and
  // `toast`. Whether the session is the active one has to be read before the stop. If the stop
  // rejects, no notice claims that the meeting has ended.
  const end = useEffectEvent(async (sessionId: string) => {
    const isRunning = getActiveMeetingSessionId() === sessionId;
    await stopMeetingRecording(sessionId);
    if (!isRunning) return;
    const text = 'notes.meeting.endedByItself';
    const notice = toast({ title: t(`${text}.title`), description: t(`${text}.description`), duration: 0 });
    notices.current.push(notice);
    afterNextPress(() => setTimeout(() => dismiss(notice), READ_MS));
  });
  // splice(0) hands over the list and empties it in one go, so each notice is dismissed here once.
  // It may include some that a press has already dismissed.
  useEffect(() => {
    if (isRecording) for (const notice of notices.current.splice(0)) dismiss(notice);
  }, [isRecording, dismiss]);
  useEffect(
    () =>
      bridge.onMeetingAutoEndRequested((request) =>
        requestMeetingRecordingAutoEnd(request, (sessionId) => end(sessionId), logFailedAutoEnd),
      ),
    [],
  );
}

/**
 * Has the shape of an effect: what onRecordingFinalized returns becomes the cleanup.
 */
const titleFinishedRecordings = () =>
  onRecordingFinalized(({ noteId, startedAt }) => void queueNoteAutoTitle(noteId, 'recording', startedAt));

/**
 * Starts the meter and returns the function that stops it.
 */
function measureMicrophone(): () => void {
  const samples = { current: null };
  let level = 0;
  const timer = setInterval(() => {
    const analyser = getMeetingMicAnalyser();
    if (!analyser) return;
    // Half the old level and half the new one, which smooths jumps: from 0, a steady 0.4 gives
    // 0.2, 0.3, 0.35. Without an analyser the tick is skipped and the last level stands.
    level = (level + analyserRms(analyser, samples)) / 2;
    setMeetingRecordingState({ currentMicLevel: Math.min(1, level) });
  }, LEVEL_EVERY_MS);
  // Back to 0, or the meters would stay frozen at the last level.
  return () => {
    clearInterval(timer);
    setMeetingRecordingState({ currentMicLevel: 0 });
  };
}

/** Looks after a running meeting, whichever view is open. */
export function MeetingRecordingController() {
  const isRecording = useMeetingRecordingStore((state) => state.isRecording);
  // The hook stands first on purpose: behind `isRecording &&` it would be skipped in some renders,
  // which React forbids. A hidden panel needs no meter, so measuring stops with it.
  const isWatched = usePanelShown() && isRecording;
  useRecordingNotices();
  useEffect(() => {
    prewarmMeetingPcmWorklet();
    void holdMicrophoneForScreenReader();
  }, []);
  useAutoEnd(isRecording);
  useEffect(followFinalTranscripts, []);
  useEffect(titleFinishedRecordings, []);
  useEffect(() => inBackground(resumeLostRecording(), 'A lost recording could not go on', 'meeting'), []);
  useEffect(() => (isWatched ? measureMicrophone() : undefined), [isWatched]);
  return (
    <>
      <ConsentHost />
      <SwitchRecordingDialog />
      {isRecording && <MeetingPill />}
    </>
  );
}
