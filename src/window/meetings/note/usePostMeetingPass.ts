import { useEffect, useEffectEvent, useState } from 'react';
import type { MeetingAudioStatus } from '../../../shared/bridge/meetingRecords.ts';
import type {
  MeetingReprocessState,
  MeetingReprocessStateEvent,
  ReprocessEngine,
} from '../../../shared/bridge/postMeetingRecords.ts';
import { NO_ENGINE } from '../../../shared/meetings/audioMeta.ts';
import type { Translate } from '../../../shared/translate.ts';
import { bridge } from '../../bridge/index.ts';
import { reprocessSkipKey, reprocessStageLabel, resolveTranscriptBusyState } from '../reprocess/index.ts';
import { useRefusalToast } from './useRefusalToast.ts';

export interface PassStatus {
  kind: 'working' | 'notice';
  message: string;
}

export type PostMeetingPass = ReturnType<typeof usePostMeetingPass>;

const ARRIVAL_LOOK_MS = 2000;

const NO_AUDIO: MeetingAudioStatus = {
  hasAudio: false,
  reprocessedAt: null,
  reprocessSkipped: null,
  reprocessing: false,
};

export const isPassOver = (state: MeetingReprocessState): boolean =>
  state !== 'queued' && state !== 'running';

/** That a sound has gaps concerns only the words that it would replace. */
const isOfGaps = (reason: string): boolean => /^(missing-)?(mic|system)-/.test(reason);

function noticeKey(
  event: MeetingReprocessStateEvent | null,
  audio: MeetingAudioStatus | null,
  hasTranscript: boolean,
): string | null {
  if (event?.state === 'failed') return 'notes.transcript.rebuildFailed';
  if (event?.state === 'cancelled') return 'notes.transcript.rebuildCancelled';
  const reason = event?.state === 'skipped' && (event.reason ?? audio?.reprocessSkipped);
  // Without an engine no pass was to run here, and the recording is not to blame
  const isToTell = reason && reason !== NO_ENGINE && (hasTranscript || !isOfGaps(reason));
  return isToTell ? reprocessSkipKey(reason) : null;
}

interface RecordingPhase {
  isRecording: boolean;
  hasTranscript: boolean;
  /** It has ended, and its sound is on its way into the archive. */
  isWrappingUp: boolean;
}

/** Null until it is read: at first, when a recording has begun, and once its sound is in the archive. */
function useAudioStatus(
  noteId: number,
  { isRecording, isWrappingUp }: Omit<RecordingPhase, 'hasTranscript'>,
) {
  const [last, setLast] = useState<{ audio: MeetingAudioStatus; isRecording: boolean } | null>(null);
  const [reads, setReads] = useState(0);
  const [hasRecorded, setHasRecorded] = useState(isRecording);
  if (isRecording && !hasRecorded) setHasRecorded(true);
  // From the very moment of its end, what was read of a recording says nothing of the sound that it leaves
  const audio = last?.isRecording === isRecording ? last.audio : null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each rise of `reads` asks again
  useEffect(() => {
    if (isWrappingUp) return;
    let isWanted = true;
    bridge
      .getMeetingAudioStatus(noteId)
      .catch(() => NO_AUDIO)
      .then((status) => isWanted && setLast({ audio: status, isRecording }));
    return () => {
      isWanted = false;
    };
  }, [noteId, isRecording, isWrappingUp, reads]);
  // A pass tells of sound that has arrived, but nobody of sound that could not be kept
  useEffect(() => {
    if (isRecording || !audio?.isArriving) return;
    const look = setTimeout(() => setReads((count) => count + 1), ARRIVAL_LOOK_MS);
    return () => clearTimeout(look);
  }, [audio, isRecording]);
  const isArriving = !isRecording && (audio ? audio.isArriving === true : hasRecorded);
  return { audio, isArriving, readAgain: () => setReads((count) => count + 1) };
}

/** They tell what the built-in engine is called on this machine. */
function useEngines(areNeeded: boolean): ReprocessEngine[] {
  const [engines, setEngines] = useState<ReprocessEngine[]>([]);
  useEffect(() => {
    if (areNeeded) bridge.listReprocessEngines().then(setEngines, () => undefined);
  }, [areNeeded]);
  return engines;
}

/** A note's kept audio, and the pass that rebuilds its transcript from it. */
export function usePostMeetingPass(noteId: number, phase: RecordingPhase, onOver: () => void) {
  const refuse = useRefusalToast();
  const { isRecording } = phase;
  const { audio, isArriving, readAgain } = useAudioStatus(noteId, phase);
  const [event, setEvent] = useState<MeetingReprocessStateEvent | null>(null);
  const [dismissed, setDismissed] = useState<MeetingReprocessStateEvent | null>(null);
  const [isCancelling, setCancelling] = useState(false);
  const [isToldOfGap, setToldOfGap] = useState(false);
  if (isRecording && event) setEvent(null);
  const isRebuilding = event ? !isPassOver(event.state) : !isRecording && audio?.reprocessing === true;
  const engines = useEngines(isRebuilding);

  const follow = useEffectEvent((pushed: MeetingReprocessStateEvent) => {
    if (pushed.noteId !== noteId) return;
    setEvent(pushed);
    if (!isPassOver(pushed.state)) return;
    readAgain();
    onOver();
  });
  useEffect(() => bridge.onMeetingReprocessState(follow), []);

  async function cancel(): Promise<void> {
    setCancelling(true);
    const answer = await bridge.cancelMeetingReprocess(noteId).catch(() => null);
    setCancelling(false);
    if (answer?.success) return setEvent({ noteId, state: 'cancelled', busy: null });
    refuse('notes.transcript.busy.cancelFailed');
    setEvent(null);
    readAgain();
  }

  function describe(t: Translate): PassStatus | null {
    if (isRebuilding) {
      const message = reprocessStageLabel(event ?? { noteId, state: audio?.busy ?? 'running' }, t, engines);
      return { kind: 'working', message };
    }
    const gapKey = audio?.lacksWords && !isRecording && !isToldOfGap ? 'notes.transcript.lacksWords' : null;
    const key = (dismissed === event ? null : noticeKey(event, audio, phase.hasTranscript)) ?? gapKey;
    return key ? { kind: 'notice', message: t(key) } : null;
  }

  return {
    // Whatever a pass is about has its sound in the archive, which may have been empty at the last look
    hasAudio: event ? true : (audio?.hasAudio ?? null),
    isSoundArriving: !event && isArriving,
    state: event?.state ?? null,
    busy: resolveTranscriptBusyState({ isRecording, event, audioStatus: audio }),
    isRebuilding,
    isCancelling,
    describe,
    cancel,
    dismissNotice() {
      setDismissed(event);
      setToldOfGap(true);
    },
    /** The service's own word may have come first, and it stands. */
    markQueued: () =>
      setEvent((newest) => (newest === event && !isRebuilding ? { noteId, state: 'queued' } : newest)),
  };
}
