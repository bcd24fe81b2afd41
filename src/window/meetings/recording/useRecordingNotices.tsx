// What the user must hear of a running recording, whichever view is open. Each is said once.
import { useEffect, useEffectEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { RecordingProblem } from '../../../shared/meetings/recordingProblem.ts';
import { ToastActionButton, type ToastOptions, useToast } from '../../ui/kit/toasts/index.ts';
import {
  getMeetingRecordingState,
  type MeetingRecordingState,
  setMeetingRecordingState,
  useMeetingRecordingStore,
} from './meetingRecordingState.ts';
import { getActiveMeetingSessionId, stopMeetingRecording } from './meetingRecordingStore.ts';
import { describeMeetingError, describeMissingLines } from './noteRecordingOptions.ts';

const LONG_NOTICE_MS = 8000;
/** They happen while the user looks at their call, and stay until they are closed, or over, or the next recording starts. */
const LOSSES: string[] = ['soundNotSaved', 'transcriptNotSaved'] satisfies RecordingProblem[];

/** Shows the `title` and `description` of a group of texts, and answers how to take them away. */
function useNotice(): (texts: string, options?: ToastOptions) => () => void {
  const { t } = useTranslation();
  const { toast, dismiss } = useToast();
  return (texts, options) => {
    const id = toast({ title: t(`${texts}.title`), description: t(`${texts}.description`), ...options });
    return () => dismiss(id);
  };
}

/**
 * Toasts pile up in shown: a new error adds one and leaves the earlier ones open, and once the
 * error is null they are all taken away together.
 */
function useErrorNotice(): void {
  const show = useEffectEvent(useNotice());
  const error = useMeetingRecordingStore((state) => state.error);
  const nonce = useMeetingRecordingStore((state) => state.errorNonce);
  const shown = useRef<Array<() => void>>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same error shows again under a new number
  useEffect(() => {
    if (error) {
      // Spreading false adds nothing, so an error outside LOSSES keeps the default duration of
      // toasts.
      const stays = LOSSES.includes(error) && { duration: 0 };
      const description = describeMeetingError(error);
      // The options are spread last in useNotice, so this description replaces the one looked up
      // under notes.meeting.
      shown.current.push(show('notes.meeting', { description, variant: 'destructive', ...stays }));
    } else for (const takeAway of shown.current.splice(0)) takeAway();
  }, [error, nonce]);
}

/** One for each cause, for as long as it lasts. */
function useMissingLinesNotice(): void {
  const { t } = useTranslation();
  const { toast, dismiss } = useToast();
  const missing = useMeetingRecordingStore((state) => state.linesMissing);
  // The argument is not read; it ties the effect below to the cause. An effect event sees the
  // latest render, so missing and t are current when it runs.
  const show = useEffectEvent((_cause: string) => {
    if (!missing) return undefined;
    const { title, description, reason } = describeMissingLines(missing, t);
    const id = toast({
      title,
      description: [description, reason].filter(Boolean).join(t('common.sentenceGap')),
      duration: 0,
    });
    return () => dismiss(id);
  });
  // A plain string compares by value, so a new linesMissing object with the same reason and code
  // does not close and reopen the toast. A reason x without a code gives "x,false".
  const cause = missing && [missing.reason, 'code' in missing && missing.code].join();
  useEffect(() => (cause ? show(cause) : undefined), [cause]);
}

function useSilenceNotice(): void {
  const show = useEffectEvent(useNotice());
  // Turns false when the recording ends or the warning is cleared, and the cleanup of the effect
  // then takes the notice away.
  const isSilent = useMeetingRecordingStore((state) => state.isRecording && state.systemAudioSilentWarning);
  useEffect(
    () => (isSilent ? show('notes.meeting.systemAudioSilent', { duration: LONG_NOTICE_MS }) : undefined),
    [isSilent],
  );
}

type Interruption = NonNullable<MeetingRecordingState['systemAudioInterrupted']>;

/** One that happens while the user is in their call waits until they look. */
function useInterruptionNotice(): void {
  const { t } = useTranslation();
  const notice = useNotice();
  const isInterrupted = useMeetingRecordingStore(
    (state) => state.isRecording && state.systemAudioInterrupted !== null,
  );
  const nonce = useMeetingRecordingStore((state) => state.systemAudioInterruptedNonce);

  // The check for recovering comes first, so a recovering interruption gets the notice that goes
  // after 8 seconds, whatever its reason. The other two stay open.
  const show = useEffectEvent(({ recovering, reason }: Interruption) => {
    if (recovering) return notice('notes.meeting.systemAudioInterrupted', { duration: LONG_NOTICE_MS });
    if (reason === 'gone_quiet') return notice('notes.meeting.systemAudioQuiet', { duration: 0 });
    // The button stops the session that was active when the notice appeared, not one that starts
    // later. Without a session id there is no button.
    const sessionId = getActiveMeetingSessionId();
    const action = sessionId && (
      <ToastActionButton onClick={() => void stopMeetingRecording(sessionId)}>
        {t('notes.editor.stop')}
      </ToastActionButton>
    );
    return notice('notes.meeting.systemAudioStopped', { duration: 0, action });
  });

  // Runs again for each new nonce. The cleanup aborts the signal, which removes both listeners and
  // also dismisses the toast, because the function that show returns is registered as an abort
  // listener.
  useEffect(() => {
    if (!isInterrupted) return;
    const listening = new AbortController();
    const { signal } = listening;
    function deliver(): void {
      const { systemAudioInterrupted, systemAudioInterruptedDeliveredNonce } = getMeetingRecordingState();
      // The delivered nonce is kept in the store, so neither a later focus nor a remount shows the
      // same interruption again.
      if (!systemAudioInterrupted || systemAudioInterruptedDeliveredNonce === nonce) return;
      // Both are needed: a window can be visible beside the call without having the focus.
      if (document.visibilityState !== 'visible' || !document.hasFocus()) return;
      setMeetingRecordingState({ systemAudioInterruptedDeliveredNonce: nonce });
      signal.addEventListener('abort', show(systemAudioInterrupted));
    }
    // Tried at once for a user who is already looking; otherwise the two listeners below try
    // again.
    deliver();
    addEventListener('focus', deliver, { signal });
    document.addEventListener('visibilitychange', deliver, { signal });
    return () => listening.abort();
  }, [isInterrupted, nonce]);
}

function useMicrophoneNotices(): void {
  const { t } = useTranslation();
  const show = useEffectEvent(useNotice());
  const status = useMeetingRecordingStore((state) => state.micCaptureStatus);
  const isStopped = useMeetingRecordingStore((state) => state.isRecording && state.micStopped);
  // Takes the disconnection toast away. While it is set, no second one is shown.
  const missed = useRef<() => void>(undefined);

  useEffect(() => {
    const description = t('hooks.audioRecording.micDisconnected.meetingDescription');
    const tell = () => show('hooks.audioRecording.micDisconnected', { description, duration: 0 });
    // With ??= the status may go from unavailable to reconnecting and back, or t may change, and
    // there is still one toast. Reconnecting leaves it open; active closes it and says that the
    // microphone is back; another status closes it without a word.
    if (status === 'unavailable') missed.current ??= tell();
    else if (status !== 'reconnecting' && missed.current) {
      missed.current();
      missed.current = undefined;
      if (status === 'active') show('hooks.audioRecording.micRestored');
    }
  }, [status, t]);

  useEffect(
    () => (isStopped ? show('notes.meeting.micStopped', { variant: 'destructive', duration: 0 }) : undefined),
    [isStopped],
  );
}

/**
 * Each mounted caller raises its own toasts, so two at the same time would show an error twice.
 */
export function useRecordingNotices(): void {
  useErrorNotice();
  useMissingLinesNotice();
  useSilenceNotice();
  useInterruptionNotice();
  useMicrophoneNotices();
}
