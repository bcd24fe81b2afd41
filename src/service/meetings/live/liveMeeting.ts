/*
 * Runs one meeting: it wires the capture, the echo control, the transcriber, the speaker
 * recognition and the system's sound together and takes them down again. All sound enters through
 * sendMeetingAudio, which writes it to the capture first. The microphone then passes the echo
 * control before it reaches the transcriber, while the system's sound also serves as the reference
 * for echoes. At the stop, the order of the steps decides whether the last words are still heard,
 * and whether sound that belongs to a following recording goes there.
 */
import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { deferred } from '../../../shared/async/deferred.ts';
import type {
  MeetingStartOptions,
  MeetingStartResult,
  MeetingStopResult,
  MeetingTrackKind,
} from '../../../shared/bridge/meetingRecords.ts';
import type { RecordingProblem } from '../../../shared/meetings/recordingProblem.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { timeAsleep } from '../../core/timeAsleep.ts';
import type { MeetingCaptureSession } from '../capture/meetingCaptureSession.ts';
import type { CapturedTracks } from '../capture/records.ts';
import type { CallEnd } from '../recordingWatcher.ts';
import { MeetingClock } from '../sound/meetingClock.ts';
import { MeetingSystemAudio } from '../systemAudio/meetingSystemAudio.ts';
import type { MeetingSystemAudioPlan } from '../systemAudio/systemAudioSources.ts';
import { earFor } from './ears.ts';
import { EchoControl, msOf } from './echoControl.ts';
import type { LiveMeetingNeeds } from './liveMeetingNeeds.ts';
import { LiveSpeakers } from './liveSpeakers.ts';
import { LiveTranscript } from './liveTranscript.ts';
import { LoggedCapture } from './loggedCapture.ts';
import { resolveDiarizationInput } from './meetingDiarizationInput.ts';
import { MeetingLines } from './meetingLines.ts';
import { PieceTranscriber } from './pieceTranscriber.ts';
import type { MeetingChunk, MeetingTranscriber, PushToOwner } from './records.ts';
import type { SoundBetween, WaitingChunk } from './soundBetween.ts';
import type { MeetingStreams } from './streams/meetingStreams.ts';
import { StreamingTranscriber } from './streams/streamingTranscriber.ts';

export interface MeetingSetup {
  options: MeetingStartOptions;
  owner: ShellWindow;
  push: PushToOwner;
  plan: MeetingSystemAudioPlan;
  /** Null where the meeting is heard in pieces. */
  streams: MeetingStreams | null;
  /** How much of the time since the note's recording began was a break, or a sleep of the computer. */
  breaksBefore: number;
  between: SoundBetween;
}

/** The sound of a meeting that waits to be recorded is lost meanwhile. */
const LAST_WORDS_BEFORE_NEXT_MS = 1000;

/** One meeting from its start to its stop. It is dropped then, so nothing that comes late can reach the next one. */
export class LiveMeeting {
  readonly noteId: number | null;
  readonly #needs: LiveMeetingNeeds;
  readonly #setup: MeetingSetup;
  readonly #clock: MeetingClock;
  readonly #recorder: LoggedCapture;
  readonly #lines: MeetingLines;
  readonly #transcript: LiveTranscript;
  readonly #echo: EchoControl;
  readonly #transcriber: MeetingTranscriber;
  readonly #systemAudio: MeetingSystemAudio;
  readonly #speakers: LiveSpeakers;
  /**
   * Resolved by makeWay. It lets a stop that is already waiting for the last words be cut short.
   */
  readonly #nextWaits = deferred<void>();
  #isNextWaiting = false;
  /** The last words are written. What comes now is only kept. */
  #isHeard = false;
  /**
   * Begins at breaksBefore and grows with each sleep, so a difference between the two means that
   * the computer slept during this meeting.
   */
  #breaks: number;
  /** While sound is taken that has waited: when that was heard. */
  #heardAt: number | null = null;

  constructor(needs: LiveMeetingNeeds, setup: MeetingSetup) {
    const { options, plan, push, streams, between } = setup;
    const noteId = options.noteId ?? null;
    // Throws if the meeting is to be heard in pieces and no recordings are named, and does so
    // before the recording trigger is consumed.
    const ear = earFor({ ...needs, options });
    this.noteId = noteId;
    this.#needs = needs;
    this.#setup = setup;
    this.#breaks = setup.breaksBefore;
    this.#clock = new MeetingClock(setup.breaksBefore);
    const { now } = this.#clock;
    this.#recorder = new LoggedCapture(
      {
        folder: needs.captureFolder,
        noteId,
        sessionId: options.sessionId,
        source: needs.watcher.consumeRecordingTrigger(noteId) ?? 'manual',
        systemAudio: plan.mode === 'unsupported' ? 'none' : 'expected',
        transcribedBy: streams ? String(options.provider) : ear.name,
        // Sound that has waited is written with the time at which it was heard, not the time at
        // which it arrives. The echo control below reads the same clock, so both agree.
        now: () => this.#heardAt ?? now(),
        soundSince: between.since === null ? undefined : this.#clock.ofPast(between.since),
      },
      {
        log: needs.log,
        timeAsleep: needs.timeAsleep ?? timeAsleep,
        onSoundKept: (isKept) =>
          push('onMeetingTranscriptionError', isKept ? null : ('soundNotSaved' satisfies RecordingProblem)),
        onSlept: (length) => {
          this.#breaks += length;
          needs.watcher.computerSlept(options.sessionId, length);
        },
        // The capture counts a gap in seconds, the streams in milliseconds.
        onGap: (track, seconds) => streams?.skip(track, seconds * 1000),
      },
    );
    this.#lines = new MeetingLines({ ...needs, noteId, push });
    this.#transcript = new LiveTranscript({ ...needs, lines: this.#lines, now });
    this.#echo = new EchoControl({
      ...needs,
      now: () => this.#heardAt ?? now(),
      waitsForReference: plan.mode === 'native',
      // The transcriber is created further down. That works because this callback only runs once
      // sound comes in, after the constructor.
      onMicChunk: (chunk) => this.#transcriber.take('mic', chunk),
      // A transcriber that needs steady sound gets silence of the same length, so its time does
      // not fall behind. Others are told nothing.
      onMuted: (length) =>
        this.#transcriber.needsSteadySound &&
        this.#transcriber.take('mic', { bytes: new Uint8Array(length) }),
    });
    const parts = {
      ...needs,
      ...{ noteId, options, push, now },
      lines: this.#lines,
      transcript: this.#transcript,
      echo: this.#echo,
      clock: this.#clock,
    };
    this.#transcriber = streams
      ? new StreamingTranscriber({ ...parts, streams })
      : new PieceTranscriber({ ...parts, ear });
    this.#speakers = new LiveSpeakers(parts);
    this.#systemAudio = new MeetingSystemAudio({
      ...parts,
      plan,
      // The system's sound comes in by the same door as the microphone's, so it is recorded before
      // anything else is done with it.
      onChunk: (chunk) => this.sendMeetingAudio('system', chunk),
      onRestart: () => this.capture.markRestart('system'),
      log: (event, fields) => needs.log(event, { noteId, ...fields }),
    });
  }

  get capture(): MeetingCaptureSession {
    return this.#recorder.capture;
  }

  isSession(sessionId: string, window: ShellWindow): boolean {
    return sessionId === this.#setup.options.sessionId && window === this.#setup.owner;
  }

  /** Only the transcriber can fail it. Everything else falls back or stays off. */
  async start(): Promise<MeetingStartResult> {
    const { options, owner, plan, between } = this.#setup;
    const { noteId, sessionId, source } = this.capture.stats();
    const planned = { systemAudioMode: plan.mode, systemAudioStrategy: plan.strategy };
    this.#needs.log('session-start', { noteId, sessionId, source, provider: options.provider, ...planned });
    this.#needs.speakers.meeting.begin(noteId);
    // Awaited alone and first, so that the helpers are not started for a transcriber that fails.
    await this.#transcriber.start();
    const hasHelpers = plan.mode !== 'unsupported';
    // Each of them is a program that a busy computer takes seconds to start, and people speak already
    const [{ mode, strategy }] = await Promise.all([
      this.#systemAudio.startMeetingSystemAudio(),
      hasHelpers && this.#speakers.startLiveSpeakerIdentification(plan.mode),
      hasHelpers && this.#echo.startMeetingAec(),
    ]);
    // The plan may have promised system sound that could not be had after all. The parts that wait
    // for it are then stopped.
    if (mode === 'unsupported')
      await Promise.all([this.#transcriber.dropSystem(), this.#speakers.stopLiveSpeakerIdentification()]);
    // Sound from before the start is fed in only now, when the transcriber and the helpers can
    // take it.
    for (const [track, chunk] of between.take(plan.source)) this.takeWaiting(track, chunk);
    const autoEndEligible = options.autoEndEligible === true;
    await this.#needs.watcher.beginRecordingSession({
      sessionId: options.sessionId,
      autoEndEligible,
      owner,
      noteId,
    });
    return {
      success: true,
      sessionId: options.sessionId,
      systemAudioMode: mode,
      systemAudioStrategy: strategy,
      oneOnOneAttendee: this.#speakers.attendee,
      linesBeganAt: this.#lines.beganAt,
    };
  }

  /** Its words keep the time at which they were said. */
  takeWaiting(source: MeetingTrackKind, chunk: WaitingChunk): void {
    // The end of the chunk, not its beginning, because takeMic subtracts the length from the
    // present time. A chunk of 1600 bytes is about 33 ms: begun at 5000 it is set to 5033, and
    // takeMic comes back to 5000.
    this.#heardAt = this.#clock.ofPast(chunk.capturedAt + msOf(chunk.bytes.byteLength));
    this.sendMeetingAudio(source, chunk);
    // Set back at once, or live sound would be given this old time.
    this.#heardAt = null;
  }

  /** Private words aside, the raw capture and the automatic end see every chunk before anything can change or swallow it. */
  sendMeetingAudio(source: MeetingTrackKind, captured: MeetingChunk): void {
    const isPrivate = source === 'mic' && this.#needs.watcher.isDictationPrivate();
    // Silence of the same length, so that the track keeps its time. The caller's chunk is not
    // changed.
    const chunk = isPrivate ? { ...captured, bytes: new Uint8Array(captured.bytes.byteLength) } : captured;
    const { bytes, synthetic } = chunk;
    // Once the next recording is being waited for, the sound may belong there. What is kept for it
    // must not be written here too.
    if (this.#setup.between.keep(source, chunk)) return;
    // What the capture refuses reaches nobody else, so there are no words without recorded sound.
    if (!this.#recorder.writeMeetingCapture(source, chunk)) return;
    if (this.#isHeard) return;
    // Made-up silence is no sign that somebody speaks or is silent, so the watcher does not count
    // it, nor does the echo control below as system sound. The speakers and the transcriber do get
    // it, to keep their time.
    if (!synthetic) this.#needs.watcher.recordMeetingAudioChunk(source, bytes);
    if (source === 'mic') {
      // The transcriber gets this sound through onMicChunk or onMuted, possibly later, so it must
      // not be given it here as well.
      this.#echo.takeMic(bytes);
      return;
    }
    if (!synthetic) {
      this.#echo.takeSystem(bytes);
      this.#systemAudio.recordChunk(bytes);
    }
    this.#speakers.feed(bytes);
    this.#transcriber.take(source, chunk);
  }

  /** Before its stop or during it. */
  makeWay(): void {
    this.#isNextWaiting = true;
    this.#nextWaits.resolve();
  }

  get breaks(): number {
    return this.#breaks;
  }

  /** Whatever fails, nothing runs on afterwards and the sound goes to the archive. */
  async stop(callEnd: CallEnd | null = null): Promise<MeetingStopResult> {
    try {
      // Read once. A makeWay that comes later still shortens the wait for the last words, but no
      // longer changes the order of the steps below.
      const isFollowed = this.#isNextWaiting;
      // What is said until the next recording begins would be in neither
      const lastWords = isFollowed ? this.#hearLastWords() : null;
      await lastWords;
      // From here until the capture ends, sound is still recorded but no longer transcribed.
      this.#isHeard = isFollowed;
      // After a sleep the source may be a broken one
      const runsOn = isFollowed && this.#breaks === this.#setup.breaksBefore;
      await this.#systemAudio.stop({ runsOn });
      // Passes on the microphone's chunks that still wait. With no recording following, this must
      // come before the last words are asked for, or the end of what the user said would be
      // missing.
      await this.#echo.stop();
      const liveSpeakerState = await this.#speakers.stopLiveSpeakerIdentification();
      // A promise or null, so the transcriber is not finished twice, even where the first attempt
      // ended with null for want of time.
      const heardText = await (lastWords ?? this.#hearLastWords());
      // The lines of the next call go to its recording, and stay here if that never began
      const ending = isFollowed || !callEnd?.next ? callEnd : null;
      // Opened before the capture is finished, so that sound which comes during the handing over
      // has a place to go.
      if (isFollowed) this.#setup.between.open(runsOn ? this.#setup.plan.source : null);
      // The await is needed: without it a failure of the handing over would bypass the catch
      // below.
      return await this.#handOver({ heardText, liveSpeakerState, callEnd: ending });
    } catch (failure) {
      const error = messageOf(failure);
      this.#needs.logger.error('Meeting transcription stop error', { error });
      this.#setup.between.end();
      await this.#abandon();
      // The failure may have come after the capture was finished, and then there is nothing left
      // to finish here.
      if (this.capture.isOpen()) {
        const { archiveTracks, stats } = await this.capture.finish();
        this.#needs.log('session-stop', { ...stats, stopError: error });
        const archived = this.#needs.atStop.finishMeetingAudio(this.noteId, archiveTracks);
        // The capture is forgotten only once the archiving has succeeded. Until then its sound may
        // still be needed.
        void archived.then(() => this.capture.forget());
      }
      return { success: false, error };
    }
  }

  /** Nothing of a failed start reaches the archive. */
  async rollBack(): Promise<void> {
    this.#setup.between.end();
    await this.#abandon();
    this.#needs.log('session-discarded', this.capture.stats());
    await this.capture.discard();
  }

  /** The application ends. Its next start finds the sound. */
  async shutDown(): Promise<void> {
    // Before the abandoning, which gives up the transcript.
    this.#transcript.finish();
    await Promise.all([this.capture.finish(), this.#abandon()]);
  }

  /** Null when the next meeting could not wait for them. */
  async #hearLastWords(): Promise<string | null> {
    const finishing = this.#transcriber.finish();
    // The second begins to run when the next meeting announces itself, not when this stop begins.
    // If that happens 3 seconds into the wait, null comes at 4 seconds at the latest. Without a
    // next meeting there is no limit here.
    const inTime = this.#nextWaits.promise.then(() =>
      answerWithin(finishing, LAST_WORDS_BEFORE_NEXT_MS, null),
    );
    const heardText = await Promise.race([finishing, inTime]);
    // Ends the transcriber that was too slow, so that it does not go on after this meeting.
    if (heardText === null) await this.#transcriber.abandon();
    return heardText;
  }

  async #handOver({
    heardText,
    liveSpeakerState,
    callEnd,
  }: {
    heardText: string | null;
    liveSpeakerState: Awaited<ReturnType<LiveSpeakers['stopLiveSpeakerIdentification']>>;
    callEnd: CallEnd | null;
  }): Promise<MeetingStopResult> {
    const { atStop, speakers, controlPanel, log } = this.#needs;
    const { noteId } = this;
    const { owner } = this.#setup;
    // The watcher's times are put on this meeting's clock, so that they can be compared with the
    // timestamps of the lines.
    const next = callEnd?.next && { ...callEnd.next, beganAt: this.#clock.ofPast(callEnd.next.beganAt) };
    // A line at the very moment of the beginning is already the next call's. One without a
    // timestamp counts as 0 and stays here.
    const isOfNext = ({ timestamp = 0 }) => next !== undefined && timestamp >= next.beganAt;
    const segments = this.#lines.withVoices(this.#transcript.finish()).filter((line) => !isOfNext(line));
    // Both are needed: the last words came in time, and the transcriber reports that it has
    // written everything.
    const isTextWhole = heardText !== null && this.#transcriber.hasWrittenAll;
    const callEndedAt = callEnd && this.#clock.ofPast(callEnd.at);
    const { archiveTracks: tracks, stats } = await this.capture.finish({ isTextWhole, callEndedAt });
    const archiveTracks = next ? await this.#passOn(tracks, next.beganAt, next.noteId) : tracks;
    const systemAudioHeard = this.#systemAudio.hasCall;
    const diarizationSessionId = `diar-${Date.now()}`;
    // Sound that came when the capture had ended already: too late for this meeting, and for no other one
    const outsideSessionChunks = stats.system.droppedAfterStop + stats.mic.droppedAfterStop;
    log('session-stop', { ...stats, systemAudioHeard, outsideSessionChunks });
    atStop.trackMeetingRecordingStopped(stats, systemAudioHeard);
    this.#lines.finish(heardText?.trim() ?? '');
    const noteType = atStop.classifyRecordedNote(noteId, systemAudioHeard);
    const archived = atStop.startOrSkipDiarization({
      ...resolveDiarizationInput(archiveTracks, systemAudioHeard),
      diarizationSessionId,
      segments,
      window: owner.destroyed ? controlPanel() : owner,
      liveSpeakerState,
      speakerConfig: speakers.meeting.end(),
      noteId,
      archiveTracks,
    });
    // Not awaited, so the stop is answered while the diarization may still run. The capture is
    // kept until that has ended.
    void archived.then(() => this.capture.forget());
    // Without lines the joined text is empty, and what the transcriber answered is used instead.
    const transcript = segments.map(({ text }) => text).join(' ') || heardText;
    return {
      success: true,
      transcript: transcript?.trim() ?? '',
      diarizationSessionId,
      noteType,
    };
  }

  /** The next call was recorded here until the user had answered. Answers what is left. */
  async #passOn(tracks: CapturedTracks, beganAt: number, noteId: number): Promise<CapturedTracks> {
    const { atStop, log, logger } = this.#needs;
    try {
      const part = { noteId, since: beganAt, isAheadBy: this.#setup.breaksBefore };
      // The sound is divided before the lines are moved, so that a failure here leaves the lines
      // where the sound stays.
      const { earlier, later, forgetLater } = await this.capture.divide(tracks, part);
      this.#lines.passOn(part);
      log('next-call-passed-on', { noteId: this.noteId, nextNoteId: noteId, beganAt });
      // Runs beside the stop. Each half is forgotten on its own, after its own archiving.
      void atStop.finishMeetingAudio(noteId, later).then(forgetLater);
      return earlier;
    } catch (failure) {
      const error = messageOf(failure);
      logger.error('The beginning of the next call stays in this recording', { error }, 'meeting');
      return tracks;
    }
  }

  async #abandon(): Promise<void> {
    this.#transcript.abandon();
    const parts = [
      this.#systemAudio.stop(),
      this.#echo.stop(),
      this.#speakers.stopLiveSpeakerIdentification(),
      this.#transcriber.abandon(),
    ];
    // One part that fails must not keep the others from being waited for, nor the speakers'
    // meeting from being ended.
    await Promise.allSettled(parts);
    this.#needs.speakers.meeting.end();
  }
}
