import { delay } from '../../../shared/async/delay.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { logger } from '../../logger.ts';
import type { MeetingDevices } from '../capture/meetingDevices.ts';
import { canStopMeetingRecordingSession } from './autoEnd.ts';
import type { ConsentCardRequest, ConsentGateRequest, ConsentGateResult } from './meetingConsentGate.ts';
import { getMeetingRecordingState, type StartRecordingArgs } from './meetingRecordingState.ts';
import { NoteRecording } from './noteRecording.ts';
import type { RecordingSwitch } from './recordingSwitch.ts';

export interface MeetingRecordingStopResult {
  diarizationSessionId: string | null;
  /** Only for the call that stopped a running recording. */
  stopped: boolean;
}

export interface RecordingFinalizedEvent {
  noteId: number;
  startedAt: number;
}

interface RecorderNeeds {
  devices(): MeetingDevices;
  ensureConsent(request: ConsentGateRequest): Promise<ConsentGateResult>;
  showConsentCard(card: ConsentCardRequest): unknown;
  /** Asks the user whether the running recording shall end for another. */
  askToSwitch(question: RecordingSwitch): Promise<boolean>;
}

/** The devices need a moment after the computer's sleep. */
const RESTARTS = 5;
const RESTART_AFTER_MS = 2000;

const NOTHING_STOPPED: MeetingRecordingStopResult = { diarizationSessionId: null, stopped: false };

/** Who is expected may have changed since the start. */
function speakersNow(): Partial<StartRecordingArgs> {
  const { sessionDiarizationEnabled, sessionExpectedCount, userTouchedStepper } = getMeetingRecordingState();
  return {
    diarizationEnabled: sessionDiarizationEnabled,
    expectedCount: sessionExpectedCount,
    expectedCountIsExplicit: userTouchedStepper,
  };
}

/** Runs a window's recordings one after the other, from however many places they are started and stopped. */
export function createMeetingRecorder(needs: RecorderNeeds) {
  const finalizedListeners = new Set<(event: RecordingFinalizedEvent) => void>();
  /** Being set up or running. */
  let current: NoteRecording | null = null;
  /** It may still be ending. */
  let latest: NoteRecording | null = null;
  /** Settles when the last start or stop has done all its work. */
  let lastStep: Promise<unknown> = Promise.resolve();

  async function isToEnd({ into }: NoteRecording, next: StartRecordingArgs): Promise<boolean> {
    if (next.noteId === into.noteId) return false;
    return next.endsRunning || needs.askToSwitch({ running: into, next });
  }

  /** `former` has ended, and hears on until this one does. */
  async function startRecording(
    args: StartRecordingArgs,
    former: NoteRecording | null = null,
  ): Promise<boolean> {
    const running = current;
    if (!running) latest?.makeWay({ hearsOn: former !== null });
    else if (!(await isToEnd(running, args))) return true;
    const isOvertaken = () => current !== null && current !== running;
    // Whatever runs goes on until the next one may begin
    const consent = await needs.ensureConsent({
      noteId: args.noteId,
      meetingContext: args.meetingContext === true,
    });
    if (consent.busy || isOvertaken()) return true;
    if (!consent.proceed) {
      void logger.info('Meeting recording waits for consent', undefined, 'meeting');
      return false;
    }
    if (running) {
      running.makeWay({ hearsOn: true });
      await stopMeetingRecording();
      if (current) {
        await running.capture.close();
        return true;
      }
    }
    const recording = new NoteRecording(args, needs.devices(), running ?? former);
    current = recording;
    latest = recording;
    lastStep = lastStep.then(() => recording.start());
    await lastStep;
    if (current !== recording) return true;
    if (!recording.isCommitted) current = null;
    else if (consent.card) needs.showConsentCard(consent.card);
    return true;
  }

  async function finalize(recording: NoteRecording, isBreak: boolean): Promise<MeetingRecordingStopResult> {
    const diarizationSessionId = await recording.stop();
    void logger.info('Meeting transcription stopped', { isBreak }, 'meeting');
    if (!isBreak) tellFinalized(recording);
    return { diarizationSessionId, stopped: true };
  }

  function tellFinalized({ into: { noteId }, beganAt: startedAt }: NoteRecording): void {
    for (const listener of finalizedListeners) {
      try {
        listener({ noteId, startedAt });
      } catch (error) {
        void logger.warn('Recording finalized listener failed', { error: messageOf(error) }, 'meeting');
      }
    }
  }

  /** One that comes during a start cancels it. */
  async function endRecording(
    expectedSessionId?: string | null,
    isBreak = false,
  ): Promise<MeetingRecordingStopResult> {
    const recording = current;
    if (recording && !canStopMeetingRecordingSession(recording.sessionId, expectedSessionId))
      return NOTHING_STOPPED;
    current = null;
    if (recording?.isCommitted) {
      const stopping = finalize(recording, isBreak);
      lastStep = stopping;
      return stopping;
    }
    recording?.cancel();
    await lastStep;
    return NOTHING_STOPPED;
  }

  const stopMeetingRecording = (expectedSessionId?: string | null): Promise<MeetingRecordingStopResult> =>
    endRecording(expectedSessionId);

  /** What is said from now on goes into a new recording of the same note. With `hearsOn`, there was no break. */
  async function recordOn(sessionId: string, { hearsOn = false } = {}): Promise<void> {
    // A start that is given up takes along what it has heard
    if (hearsOn) await lastStep;
    const recording = current;
    if (recording?.sessionId !== sessionId) return;
    void logger.info('Recording on in the same note', { sessionId, hearsOn }, 'meeting');
    recording.makeWay({ hearsOn });
    await endRecording(sessionId, true);
    const { into, clockBeganAt } = recording;
    for (let start = 0; start < RESTARTS && !current; start++) {
      if (start > 0) await delay(RESTART_AFTER_MS);
      const former = hearsOn && start === 0 ? recording : null;
      if (!current) await startRecording({ ...into, ...speakersNow(), goesOn: true, clockBeganAt }, former);
      // Where nothing has followed it, nobody else would
      await former?.capture.close();
      if (getMeetingRecordingState().error !== null) continue;
      // The user has stopped the next one before it had begun
      if (!current && !latest?.isCommitted) tellFinalized(recording);
      return;
    }
    if (!current) tellFinalized(recording);
  }

  return {
    recordOn,
    /** False only where consent was not given. A start that fails says so in the state's `error`. */
    startRecording: (args: StartRecordingArgs) => startRecording(args),
    stopMeetingRecording,
    getActiveMeetingSessionId: (): string | null => current?.sessionId ?? null,
    getMeetingMicAnalyser: (): AnalyserNode | null => current?.capture.microphone.analyser ?? null,

    /** After every completed stop of a recording that had a note. */
    onRecordingFinalized(listener: (event: RecordingFinalizedEvent) => void): () => void {
      finalizedListeners.add(listener);
      return () => void finalizedListeners.delete(listener);
    },
  };
}
