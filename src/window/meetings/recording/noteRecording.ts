/*
 * Carries one recording into a note from setup to end: it opens the microphone and the others'
 * sound, has the service transcribe under a session id made here, and writes its progress into the
 * shared recording state. `start()` comes first and works in steps, between which `cancel()` can
 * end it; once it has committed, `stop()` ends it instead. `makeWay()` has to be called before
 * `stop()`, because it decides in which order `stop()` closes things. A recording that follows
 * another gets the former one's capture and closes it as soon as its own listens.
 */
import type { MeetingStartResult } from '../../../shared/bridge/meetingRecords.ts';
import type { SystemAudioAccessResult } from '../../../shared/bridge/systemAccess.ts';
import type { RecordingProblem } from '../../../shared/meetings/recordingProblem.ts';
import { resolveInitialSpeakerCountOverride } from '../../../shared/meetings/transcript/participants.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { DEFAULT_EXPECTED_SPEAKER_COUNT } from '../../../shared/speakers/constants.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { getFallbackSystemAudioAccess, isLoopbackStrategy } from '../../permissions/systemAudioAccess.ts';
import { sayFailure } from '../../sayFailure.ts';
import { getSettings, i18n } from '../../settings/index.ts';
import { explained } from '../../speech/speechFailures.ts';
import { MeetingCapture } from '../capture/meetingCapture.ts';
import type { MeetingDevices } from '../capture/meetingDevices.ts';
import type { MicrophoneState } from '../capture/meetingMicrophone.ts';
import {
  clampSpeakerCount,
  NOT_RECORDING,
  NOTHING_LIVE,
  type StartRecordingArgs,
  setMeetingRecordingError,
  setMeetingRecordingState,
} from './meetingRecordingState.ts';
import { resolveNoteRecordingOptions } from './noteRecordingOptions.ts';
import { followErrors, followLiveText, SystemAudioWarnings } from './servicePushes.ts';
import { cancelSpeakerConfigPush } from './sessionSpeakerConfig.ts';

/**
 * Shows the problem while the recording goes on. The state holds only the key;
 * `describeMeetingError` turns it into words.
 */
const tellOf = (problem: RecordingProblem): void => setMeetingRecordingError(problem);
/**
 * With `||`, an empty cause gives way to the problem's key too. The message reaches the state's
 * `error` through the catch in `start()`.
 */
const failureOf = (problem: RecordingProblem, cause?: string | null): Error => new Error(cause || problem);

/** One recording into a note. The service writes down what is said. */
export class NoteRecording {
  /**
   * Made here and not by the service, so that `makeWay()` and `#undoStart()` can name the session
   * before the service has answered.
   */
  readonly sessionId: string = crypto.randomUUID();
  readonly capture: MeetingCapture;
  readonly #args: StartRecordingArgs;
  readonly #cancel = new AbortController();
  readonly #warnings = new SystemAudioWarnings();
  #subscriptions: Array<() => void> = [];
  #serviceMayRecord = false;
  #isCommitted = false;
  #isNextWaiting = false;
  #hearsForNext = false;
  readonly #formerCapture: MeetingCapture | undefined;
  #beganAt = Date.now();
  #clockBeganAt: number;

  /** `former`: the one that has just ended for this one. */
  constructor(args: StartRecordingArgs, devices: MeetingDevices, former: NoteRecording | null = null) {
    this.#args = args;
    // In milliseconds of `performance.now()`, not of `Date.now()`. `recordOn` hands over the value
    // of the recording before, so that the shown time runs on.
    this.#clockBeganAt = args.clockBeganAt ?? performance.now();
    this.#formerCapture = former?.capture;
    // What is shown is the next one's microphone as soon as that waits
    const show = (changes: Partial<MicrophoneState>) => {
      if (!this.#hearsForNext) setMeetingRecordingState(changes);
    };
    this.capture = new MeetingCapture(this.sessionId, devices, show, former?.capture);
  }

  get into(): StartRecordingArgs {
    return this.#args;
  }

  /** Of what its note holds live: before a sleep or a reload of the page, if it goes on after one. */
  get beganAt(): number {
    return this.#beganAt;
  }

  /** On the page's own clock, which stands still while the computer sleeps. */
  get clockBeganAt(): number {
    return this.#clockBeganAt;
  }

  /** From here on it can only be stopped, no longer cancelled. */
  get isCommitted(): boolean {
    return this.#isCommitted;
  }

  /** Never fails. A start that does not commit leaves nothing running, here or in the service. */
  async start(): Promise<void> {
    try {
      // A start is queued behind the last step, so it may be cancelled before its turn. It then
      // ends here, before it has touched the shared state.
      this.#cancel.signal.throwIfAborted();
      this.#takeOverState();
      await this.#setUp();
    } catch (failure) {
      if (this.#cancel.signal.aborted) {
        void logger.info('Meeting transcription aborted during setup (stop called)', undefined, 'meeting');
      } else {
        void logger.error('Meeting transcription setup failed', { error: messageOf(failure) }, 'meeting');
        // One update sets the error and clears the recording flags, so no view sees a failed start
        // as still running.
        setMeetingRecordingError(messageOf(failure), NOT_RECORDING);
      }
      await this.#undoStart();
    }
  }

  /** The start notices at its next step. */
  cancel(): void {
    this.#cancel.abort();
    // The views show the end at once, although the clean-up waits until `start()` reaches its next
    // check.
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
  async stop(): Promise<string | null> {
    // Without a next recording the microphone closes first and the service stops after it. With
    // one waiting, the service stops first and the microphone closes afterwards. With `hearsOn` it
    // is not closed here at all: the next recording does that through `#formerCapture`.
    const closesLate = this.#isNextWaiting;
    setMeetingRecordingState(NOT_RECORDING);
    if (!closesLate) await this.capture.close();
    const diarizationSessionId = await this.#stopService();
    if (closesLate && !this.#hearsForNext) await this.capture.close();
    this.#release();
    return diarizationSessionId;
  }

  /**
   * Translates the page's clock into a date. With `Date.now()` at 1,000,000, `performance.now()`
   * at 50,000 and a start at 20,000, the result is 970,000, which is 30 seconds ago.
   */
  get #shownStart(): number {
    return Math.round(Date.now() - performance.now() + this.#clockBeganAt);
  }

  /** Waits for one step of the start, and ends the start if it was cancelled meanwhile. */
  async #step<Result>(work: Promise<Result>): Promise<Result> {
    // The work itself is not interrupted. What it has opened by the time of a cancel is closed by
    // `#undoStart()`.
    const result = await work;
    this.#cancel.signal.throwIfAborted();
    return result;
  }

  #takeOverState(): void {
    const { noteId, noteTitle = null, folderId = null, ...speakers } = this.#args;
    void logger.info('Meeting transcription starting...', undefined, 'meeting');
    // `NOTHING_LIVE` has to come first: it holds `recordingStartedAt: null`, which the real start
    // below must overwrite.
    setMeetingRecordingState({
      ...NOTHING_LIVE,
      isRecording: true,
      isTranscribing: true,
      recordingNoteId: noteId,
      recordingNoteTitle: noteTitle,
      recordingFolderId: folderId,
      recordingStartedAt: this.#shownStart,
      sessionDiarizationEnabled: speakers.diarizationEnabled ?? getSettings().speakerDiarizationEnabled,
      sessionExpectedCount: clampSpeakerCount(speakers.expectedCount ?? DEFAULT_EXPECTED_SPEAKER_COUNT),
      userTouchedStepper: resolveInitialSpeakerCountOverride(
        speakers.expectedCount,
        speakers.expectedCountIsExplicit,
      ),
      diarizationSessionId: null,
      error: null,
    });
  }

  async #setUp(): Promise<void> {
    const { capture } = this;
    const startedAt = performance.now();
    // Subscribed before the service is asked to start, so that what it pushes during the setup is
    // heard. `#release()` ends the subscriptions.
    this.#subscriptions = [
      ...followLiveText(),
      ...followErrors(),
      ...this.#warnings.follow(),
      bridge.onMeetingSystemAudioDegraded(() => void capture.takeOverSystemAudio()),
    ];
    const access = (await this.#step(bridge.checkSystemAudioAccess())) ?? getFallbackSystemAudioAccess();
    // The three run side by side to shorten the start. Only the service's answer is taken from
    // here; how the microphone and the loopback fared is read from `capture` in
    // `#settleSources()`.
    const [answer] = await this.#step(
      Promise.all([
        this.#startService(),
        capture.openMicrophone(),
        isLoopbackStrategy(access.strategy) && capture.acquireLoopback(),
      ]),
    );
    // If this recording began at 100,000 and the note's live lines at 40,000, then 60,000 ms were
    // heard before and `#beganAt` moves back to 40,000. With no `linesBeganAt`, or a later one,
    // nothing moves.
    const heardBefore = Math.max(0, this.#beganAt - (answer.linesBeganAt ?? this.#beganAt));
    this.#beganAt -= heardBefore;
    // An earlier recording has heard this call until now, or an earlier page
    if (this.#args.clockBeganAt === undefined && (this.#formerCapture || this.#args.goesOn)) {
      // A `clockBeganAt` that was handed over already reaches back to the earlier start, so
      // subtracting here as well would count that time twice.
      this.#clockBeganAt -= heardBefore;
      setMeetingRecordingState({ recordingStartedAt: this.#shownStart });
    }
    const hasSystemAudio = await this.#step(this.#settleSources(answer, access));
    await this.#step(capture.listen());
    // Only now, since the new capture listens. Closed any earlier, it would leave a gap in which
    // nobody hears what is said.
    await this.#formerCapture?.close();
    this.#warnings.settle(hasSystemAudio);
    await this.#step(this.#confirmSystemAudio(hasSystemAudio));
    // From this flag `endRecording` chooses between `stop()` and `cancel()`. It is set after the
    // last step, because up to there `#undoStart()` can still take everything back.
    this.#isCommitted = true;
    capture.commit();
    const { systemAudioMode, systemAudioStrategy } = answer;
    const facts = {
      systemAudioMode,
      systemAudioStrategy,
      totalMs: Math.round(performance.now() - startedAt),
    };
    void logger.info('Meeting transcription started successfully', facts, 'meeting');
  }

  async #startService(): Promise<MeetingStartResult> {
    const { sessionId } = this;
    const { noteId } = this.#args;
    const options = { ...resolveNoteRecordingOptions(), noteId, sessionId, autoEndEligible: true };
    // Set before the request: if the call throws, the service may have begun all the same, and
    // `#undoStart()` must then stop it. Only an answer without success clears the flag.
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
    // The plan made from `access` may not match the service's answer. A loopback opened too early
    // is dropped here, and one that turns out to be needed is acquired.
    await (isWindowsTask ? capture.acquireLoopback() : capture.dropLoopback());
    // For a loopback it counts whether it was really obtained; for the other strategies it is
    // enough that the mode is not `unsupported`.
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
    // Neither a refusal nor a failure may end the start, so both are only logged.
    try {
      const answer = await bridge.meetingTranscriptionSetSystemAudioAvailable(sessionId, available);
      if (!answer.success) warn('Meeting auto-end system-audio confirmation was rejected', answer.reason);
    } catch (error) {
      warn('Meeting auto-end system-audio confirmation failed', messageOf(error));
    }
  }

  async #undoStart(): Promise<void> {
    // The former capture may have been left open for this recording, and after a failed start
    // nothing here would go on to use it.
    await Promise.all([this.capture.close(), this.#formerCapture?.close()]);
    this.#release();
    // A failure is swallowed, because `start()` promises never to fail.
    if (this.#serviceMayRecord) await bridge.meetingTranscriptionStop(this.sessionId).catch(() => undefined);
  }

  async #stopService(): Promise<string | null> {
    try {
      const answer = await bridge.meetingTranscriptionStop(this.sessionId);
      const { error, diarizationSessionId = null } = answer;
      // Kept in the state so that the completion event with the same id can clear it. An `error`
      // in the answer is shown as well, but does not hold back the id.
      setMeetingRecordingState({ diarizationSessionId });
      if (error) setMeetingRecordingError(error);
      return diarizationSessionId;
    } catch (failure) {
      void logger.error('Meeting transcription stop failed', { error: messageOf(failure) }, 'meeting');
      setMeetingRecordingError(messageOf(failure));
      return null;
    }
  }

  #release(): void {
    // `splice(0)` empties the list, so a second call finds nothing to unsubscribe.
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
    cancelSpeakerConfigPush();
    // The note's id and title are not part of `NOTHING_LIVE` and so outlast the recording.
    setMeetingRecordingState(NOTHING_LIVE);
  }
}
