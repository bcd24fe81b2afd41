import type {
  MeetingStartResult,
  MeetingStopResult,
  TranscriptSegment,
} from '../../../shared/bridge/meetingRecords.ts';
import type { SystemAudioAccessResult } from '../../../shared/bridge/systemAccess.ts';
import type { RecordingProblem } from '../../../shared/meetings/recordingProblem.ts';
import { resolveInitialSpeakerCountOverride } from '../../../shared/meetings/transcript/participants.ts';
import { isEpochStamp } from '../../../shared/meetings/transcript/segmentFields.ts';
import { serializeTranscriptSegments } from '../../../shared/meetings/transcript/transcriptSegments.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { DEFAULT_EXPECTED_SPEAKER_COUNT } from '../../../shared/speakers/constants.ts';
import { PAGE_ENDING } from '../../../shared/windows/pageEnding.ts';
import { bridge } from '../../bridge/index.ts';
import { inBackground } from '../../inBackground.ts';
import { logger } from '../../logger.ts';
import { getFallbackSystemAudioAccess, isLoopbackStrategy } from '../../permissions/systemAudioAccess.ts';
import { sayFailure } from '../../sayFailure.ts';
import { getSettings, i18n } from '../../settings/index.ts';
import { explained } from '../../speech/speechFailures.ts';
import { MeetingCapture } from '../capture/meetingCapture.ts';
import type { MeetingDevices } from '../capture/meetingDevices.ts';
import type { MicrophoneState } from '../capture/meetingMicrophone.ts';
import { LiveSpeakerMemory } from './liveSpeakerMemory.ts';
import {
  clampSpeakerCount,
  getMeetingRecordingState,
  NOT_RECORDING,
  NOTHING_LIVE,
  type StartRecordingArgs,
  setMeetingRecordingError,
  setMeetingRecordingState,
  withTranscript,
} from './meetingRecordingState.ts';
import { resolveNoteRecordingOptions } from './noteRecordingOptions.ts';
import {
  seedSegmentsOf,
  transcriptTurns,
  wholeTranscript,
  writeOnceThereIsRoom,
  writeTranscript,
} from './noteTranscript.ts';
import { followErrors, followLiveText, SystemAudioWarnings } from './servicePushes.ts';
import { cancelSpeakerConfigPush } from './sessionSpeakerConfig.ts';

const SAVE_INTERVAL_MS = 30_000;
const PAGE_ENDINGS = [PAGE_ENDING, 'beforeunload'];

const tellOf = (problem: RecordingProblem): void => setMeetingRecordingError(problem);
const failureOf = (problem: RecordingProblem, cause?: string | null): Error => new Error(cause || problem);

/** A recording without lines leaves its plain text, if it has any. */
function storedFormOr(plainText: string): string {
  const { segments } = getMeetingRecordingState();
  return segments.length > 0 ? serializeTranscriptSegments(segments) : plainText;
}

/** One recording into a note, from its start to the moment its lines are saved. */
export class NoteRecording {
  readonly sessionId: string = crypto.randomUUID();
  readonly capture: MeetingCapture;
  speakers = new LiveSpeakerMemory([], () => DEFAULT_EXPECTED_SPEAKER_COUNT);
  readonly #args: StartRecordingArgs;
  readonly #cancel = new AbortController();
  readonly #warnings = new SystemAudioWarnings();
  #subscriptions: Array<() => void> = [];
  #stopSaving: (() => void) | undefined;
  #serviceMayRecord = false;
  #isCommitted = false;
  #isNextWaiting = false;
  #hearsForNext = false;
  readonly #formerCapture: MeetingCapture | undefined;
  readonly #linesSoFar: readonly TranscriptSegment[];
  #linesOfNext: TranscriptSegment[] = [];

  /** `former`: the one that has just ended for this one. */
  constructor(args: StartRecordingArgs, devices: MeetingDevices, former: NoteRecording | null = null) {
    this.#args = args;
    this.#formerCapture = former?.capture;
    this.#linesSoFar = former?.linesOfNext ?? [];
    // What is shown is the next one's microphone as soon as that waits
    const show = (changes: Partial<MicrophoneState>) => {
      if (!this.#hearsForNext) setMeetingRecordingState(changes);
    };
    this.capture = new MeetingCapture(this.sessionId, devices, show, former?.capture);
  }

  get into(): StartRecordingArgs {
    return this.#args;
  }

  /** After its stop: what was said in the next call, which another note records. */
  get linesOfNext(): TranscriptSegment[] {
    return this.#linesOfNext;
  }

  /** From here on it can only be stopped, no longer cancelled. */
  get isCommitted(): boolean {
    return this.#isCommitted;
  }

  /** Never fails. A start that does not commit leaves nothing running, here or in the service. */
  async start(): Promise<void> {
    try {
      await this.#step(transcriptTurns.run(() => this.#takeOverState()));
      await this.#setUp();
    } catch (failure) {
      if (this.#cancel.signal.aborted) {
        void logger.info('Meeting transcription aborted during setup (stop called)', undefined, 'meeting');
      } else {
        void logger.error('Meeting transcription setup failed', { error: messageOf(failure) }, 'meeting');
        setMeetingRecordingError(messageOf(failure), NOT_RECORDING);
      }
      await this.#undoStart();
    }
  }

  /** The start notices at its next step. */
  cancel(): void {
    this.#cancel.abort();
    setMeetingRecordingState(NOT_RECORDING);
  }

  /**
   * Another recording waits for the end of this one. Its last words can be written later. With `hearsOn`, its microphone
   * stays open until the next one listens.
   */
  makeWay({ hearsOn = false } = {}): void {
    this.#isNextWaiting = true;
    this.#hearsForNext = hearsOn;
    bridge.meetingTranscriptionMakeWay(this.sessionId);
  }

  /** Answers the id under which the speakers will come. Never fails. */
  stop(): Promise<string | null> {
    this.#stopSaving?.();
    const closesLate = this.#isNextWaiting;
    const soundEnded = closesLate ? null : this.capture.close();
    return transcriptTurns.run(async () => {
      setMeetingRecordingState(NOT_RECORDING);
      // The view reads the note from now on, and the service may take seconds over the last words.
      const saved = getMeetingRecordingState().segments;
      const saving = this.#save();
      await soundEnded;
      const [, wasSaved] = await Promise.all([this.#stopService(), saving]);
      if (closesLate && !this.#hearsForNext) await this.capture.close();
      this.#release();
      const { segments, transcript, diarizationSessionId } = getMeetingRecordingState();
      const isUpToDate = wasSaved && segments.length > 0 && segments === saved;
      if (!isUpToDate && !(await this.#save(transcript))) this.#saveLater(transcript);
      return diarizationSessionId;
    });
  }

  /** Waits for one step of the start, and ends the start if it was cancelled meanwhile. */
  async #step<Result>(work: Promise<Result>): Promise<Result> {
    const result = await work;
    this.#cancel.signal.throwIfAborted();
    return result;
  }

  /** The note is read anew: its speakers may have arrived since the caller looked at it. */
  async #takeOverState(): Promise<void> {
    const { noteId, noteTitle = null, folderId = null, seedSegments = [], ...speakers } = this.#args;
    const note = await this.#step(
      noteId === null ? Promise.resolve(null) : bridge.getNote(noteId).catch(() => null),
    );
    const stored = note && wholeTranscript(note.id, note.transcript ?? '');
    const seed = [...(stored ? seedSegmentsOf(stored) : seedSegments), ...this.#linesSoFar];
    this.speakers = new LiveSpeakerMemory(seed, () => getMeetingRecordingState().sessionExpectedCount);
    void logger.info('Meeting transcription starting...', undefined, 'meeting');
    setMeetingRecordingState({
      ...NOTHING_LIVE,
      ...withTranscript(seed),
      isRecording: true,
      isTranscribing: true,
      recordingNoteId: noteId,
      recordingNoteTitle: noteTitle,
      recordingFolderId: folderId,
      recordingStartedAt: this.#linesSoFar[0]?.timestamp ?? Date.now(),
      sessionDiarizationEnabled: speakers.diarizationEnabled ?? getSettings().speakerDiarizationEnabled,
      sessionExpectedCount: clampSpeakerCount(speakers.expectedCount ?? DEFAULT_EXPECTED_SPEAKER_COUNT),
      userTouchedStepper: resolveInitialSpeakerCountOverride(
        speakers.expectedCount,
        speakers.expectedCountIsExplicit,
      ),
      diarizationSessionId: null,
      completedDiarization: null,
      error: null,
    });
  }

  async #setUp(): Promise<void> {
    const { capture } = this;
    const startedAt = performance.now();
    this.#subscriptions = [
      ...followLiveText(this.speakers),
      ...followErrors(),
      ...this.#warnings.follow(),
      bridge.onMeetingSystemAudioDegraded(() => void capture.takeOverSystemAudio()),
    ];
    const access = (await this.#step(bridge.checkSystemAudioAccess())) ?? getFallbackSystemAudioAccess();
    const [answer] = await this.#step(
      Promise.all([
        this.#startService(),
        capture.openMicrophone(),
        isLoopbackStrategy(access.strategy) && capture.acquireLoopback(),
      ]),
    );
    const hasSystemAudio = await this.#step(this.#settleSources(answer, access));
    if (answer.oneOnOneAttendee) {
      this.speakers.expectOnly(answer.oneOnOneAttendee.displayName);
      setMeetingRecordingState(this.speakers.partialSpeaker);
    }
    await this.#step(capture.listen());
    await this.#formerCapture?.close();
    this.#warnings.settle(hasSystemAudio);
    await this.#step(this.#confirmSystemAudio(hasSystemAudio));
    this.#isCommitted = true;
    capture.commit();
    this.#stopSaving = this.#keepSaving();
    const { systemAudioMode, systemAudioStrategy } = answer;
    const facts = {
      systemAudioMode,
      systemAudioStrategy,
      totalMs: Math.round(performance.now() - startedAt),
    };
    void logger.info('Meeting transcription started successfully', facts, 'meeting');
  }

  async #startService(): Promise<MeetingStartResult> {
    const { noteId, autoEndEligible = false } = this.#args;
    const options = { ...resolveNoteRecordingOptions(), noteId, sessionId: this.sessionId, autoEndEligible };
    this.#serviceMayRecord = true;
    const answer = await bridge.meetingTranscriptionStart(options);
    this.#serviceMayRecord = answer.success;
    if (answer.success) return answer;
    void logger.error('Meeting transcription IPC start failed', { error: answer.error }, 'meeting');
    throw failureOf('startFailed', sayFailure(explained({ ...answer, message: answer.error }), i18n.t));
  }

  /** The service may have fallen back from its plan. Answers whether the others' sound is captured at all. */
  async #settleSources(answer: MeetingStartResult, access: SystemAudioAccessResult): Promise<boolean> {
    const { capture } = this;
    const isUnsupported = (answer.systemAudioMode ?? access.mode) === 'unsupported';
    const isWindowsTask = isLoopbackStrategy(answer.systemAudioStrategy ?? access.strategy);
    await (isWindowsTask ? capture.acquireLoopback() : capture.dropLoopback());
    const hasSystemAudio = isWindowsTask ? capture.hasLoopback : !isUnsupported;
    if (capture.microphone.isPresent) {
      if (capture.loopbackError) {
        const error = capture.loopbackError;
        void logger.warn('System audio loopback failed, continuing with mic only', { error }, 'meeting');
        tellOf('microphoneOnly');
      }
    } else if (hasSystemAudio) {
      tellOf('systemAudioOnly');
    } else {
      void logger.error('Meeting transcription has no available audio source', undefined, 'meeting');
      throw isUnsupported ? failureOf('noSoundOnDevice') : failureOf('noSound', capture.loopbackError);
    }
    return hasSystemAudio;
  }

  /** Only with the others' sound may the service end the recording by itself. */
  async #confirmSystemAudio(available: boolean): Promise<void> {
    const { sessionId } = this;
    const warn = (message: string, reason?: string) =>
      void logger.warn(message, { sessionId, reason }, 'meeting');
    try {
      const answer = await bridge.meetingTranscriptionSetSystemAudioAvailable(sessionId, available);
      if (!answer.success) warn('Meeting auto-end system-audio confirmation was rejected', answer.reason);
    } catch (error) {
      warn('Meeting auto-end system-audio confirmation failed', messageOf(error));
    }
  }

  async #undoStart(): Promise<void> {
    await Promise.all([this.capture.close(), this.#formerCapture?.close()]);
    this.#release();
    if (this.#serviceMayRecord) await bridge.meetingTranscriptionStop(this.sessionId).catch(() => undefined);
  }

  async #stopService(): Promise<void> {
    try {
      const { success, transcript, error, diarizationSessionId, next } =
        await bridge.meetingTranscriptionStop(this.sessionId);
      if (diarizationSessionId) setMeetingRecordingState({ diarizationSessionId });
      if (next) this.#passOnLines(next);
      if (success && transcript) setMeetingRecordingState({ transcript });
      else if (error) setMeetingRecordingError(error);
    } catch (failure) {
      void logger.error('Meeting transcription stop failed', { error: messageOf(failure) }, 'meeting');
      setMeetingRecordingError(messageOf(failure));
    }
  }

  #passOnLines({ beganAt, isAheadBy }: NonNullable<MeetingStopResult['next']>): void {
    const isOfNext = ({ timestamp = 0 }) => isEpochStamp(timestamp) && timestamp >= beganAt;
    const { segments } = getMeetingRecordingState();
    this.#linesOfNext = segments
      .filter(isOfNext)
      .map((line) => ({ ...line, timestamp: (line.timestamp ?? 0) + isAheadBy }));
    setMeetingRecordingState(withTranscript(segments.filter((line) => !isOfNext(line))));
  }

  #release(): void {
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
    cancelSpeakerConfigPush();
    setMeetingRecordingState(NOTHING_LIVE);
  }

  /** Also when the application quits or the page is loaded again: neither waits for a stop. */
  #keepSaving(): () => void {
    const save = () => void this.#save();
    const timer = setInterval(save, SAVE_INTERVAL_MS);
    const unfollow = bridge.onNoteDeleted(({ id }) => id === this.#args.noteId && save());
    for (const ending of PAGE_ENDINGS) addEventListener(ending, save);
    return () => {
      clearInterval(timer);
      unfollow();
      for (const ending of PAGE_ENDINGS) removeEventListener(ending, save);
    };
  }

  #saveLater(plainText: string): void {
    const { noteId } = this.#args;
    tellOf('transcriptNotSaved');
    if (noteId !== null)
      inBackground(
        writeOnceThereIsRoom(noteId, storedFormOr(plainText)),
        'Failed to persist final meeting transcript',
        'meeting',
      );
  }

  /** False when the note refused it. */
  async #save(plainText = ''): Promise<boolean> {
    const { noteId } = this.#args;
    const transcript = storedFormOr(plainText);
    if (noteId === null || !transcript) return true;
    try {
      await writeTranscript(noteId, transcript);
      return true;
    } catch (error) {
      // This window ends a recording before it deletes the note, but another device knows nothing of the meeting
      const restored = await bridge.restoreNote(noteId).catch(() => null);
      if (restored?.success) return this.#save(plainText);
      void logger.error(
        'Failed to persist meeting transcript',
        { error: messageOf(error), noteId },
        'meeting',
      );
      return false;
    }
  }
}
