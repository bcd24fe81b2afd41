import { randomUUID } from 'node:crypto';
import type {
  MeetingStartOptions,
  MeetingStartResult,
  MeetingStopResult,
  MeetingTrackKind,
  MeetingTranscriptionOptions,
} from '../../../shared/bridge/meetingRecords.ts';
import { clamp } from '../../../shared/clamp.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import { timelineOrigin } from '../../../shared/meetings/audioMeta.ts';
import { originOfLines, toTimeline } from '../../../shared/meetings/transcript/timeline.ts';
import { LONGEST_PAUSE_SECONDS } from '../../../shared/meetings/view/meetingTimes.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { toIpcFailure } from '../../core/hub/ipcFailure.ts';
import { recordedUntil } from '../archive/meetingAudioCoverage.ts';
import type { CallEnd } from '../recordingWatcher.ts';
import { LiveMeeting } from './liveMeeting.ts';
import type { LiveMeetingNeeds } from './liveMeetingNeeds.ts';
import {
  createMeetingTranscriptionLifecycle,
  OPERATION_IN_PROGRESS,
} from './meetingTranscriptionLifecycle.ts';
import type { MeetingChunk, PushToOwner } from './records.ts';
import { NEXT_BEGINS_WITHIN_MS, SoundBetween } from './soundBetween.ts';
import { isStreamingOptions } from './streams/meetingStreamingProviders.ts';
import { PreparedStreams, refuseProvider } from './streams/preparedStreams.ts';

/** So much of a break stays, as nobody goes on with the same sentence. */
const BREAK_LEFT_MS = 10_000;

/** Holds the one meeting that can be live. */
export class LiveMeetings {
  readonly #needs: LiveMeetingNeeds;
  #meeting: LiveMeeting | null = null;
  /** From the first moment of a start to the last of its stop. */
  #isBusy = false;
  readonly #prepared: PreparedStreams;
  readonly #between = new SoundBetween();
  /** The last that ended of each note, perhaps not yet in the archive. */
  readonly #ended = new Map<number | null, { breaks: number; endedAt: number }>();
  /** The note whose recording went with its page. */
  #lost: { noteId: number; at: number } | null = null;

  readonly #lifecycle = createMeetingTranscriptionLifecycle<MeetingStartOptions>({
    start: (sessionId, owner, options) => this.#startMeetingTranscription(owner, { ...options, sessionId }),
    stop: (sessionId) => this.#needs.wrapUps.track(this.#stopMeetingTranscription(sessionId)),
    onPageLost: ({ noteId = null }) => {
      this.#lost = noteId === null ? null : { noteId, at: Date.now() };
      this.#meeting?.makeWay();
    },
    onError: (error, sessionId) =>
      this.#needs.logger.error(
        'Meeting transcription owner-loss teardown failed',
        { error: messageOf(error), sessionId },
        'meeting',
      ),
  });

  constructor(needs: LiveMeetingNeeds) {
    this.#needs = needs;
    this.#prepared = new PreparedStreams(needs);
  }

  get current(): LiveMeeting | null {
    return this.#meeting;
  }

  get isBusy(): boolean {
    return this.#isBusy;
  }

  sendMeetingAudio(source: MeetingTrackKind, chunk: MeetingChunk): void {
    const { capturedAt } = chunk;
    if (!this.#meeting) this.#between.keep(source, chunk);
    else if (capturedAt === undefined) this.#meeting.sendMeetingAudio(source, chunk);
    else this.#meeting.takeWaiting(source, { ...chunk, capturedAt });
  }

  /** Opens the connections of a start that is about to come. */
  async prepareMeetingTranscription(
    window: ShellWindow,
    options: MeetingTranscriptionOptions,
  ): Promise<IpcResult & { alreadyPrepared?: boolean }> {
    return this.#isBusy ? OPERATION_IN_PROGRESS : this.#prepared.prepare(window, options);
  }

  /** Gives up what a prepare has opened. */
  cancelMeetingTranscriptionPrepare(): IpcResult & { reason?: 'recording-active' } {
    if (this.#isBusy) return { success: false, reason: 'recording-active' };
    this.#prepared.drop();
    return { success: true };
  }

  startMeetingTranscriptionSession(
    window: ShellWindow,
    options: MeetingStartOptions,
  ): Promise<MeetingStartResult> {
    const sessionId =
      typeof options.sessionId === 'string' && options.sessionId ? options.sessionId : randomUUID();
    return this.#lifecycle.startSession(sessionId, window, options);
  }

  /** The note whose recording an earlier page took with it, unless that was long ago. Answered once. */
  takeLost(): number | null {
    const lost = this.#lost;
    this.#lost = null;
    return lost && Date.now() - lost.at < NEXT_BEGINS_WITHIN_MS ? lost.noteId : null;
  }

  stop(sessionId?: string): Promise<MeetingStopResult> {
    return this.#lifecycle.stopSession(sessionId);
  }

  async shutDown(): Promise<void> {
    const meeting = this.#meeting;
    this.#meeting = null;
    this.#prepared.drop();
    this.#between.end();
    await meeting?.shutDown();
  }

  async #startMeetingTranscription(
    owner: ShellWindow,
    options: MeetingStartOptions,
  ): Promise<MeetingStartResult> {
    const { watcher, planSystemAudio, log, logger } = this.#needs;
    const refusal = refuseProvider(options);
    if (refusal) return refusal;
    this.#isBusy = true;
    try {
      watcher.setUserRecording(true);
      await this.#prepared.settled();
      const plan = await planSystemAudio({ refresh: true });
      const streams = isStreamingOptions(options)
        ? this.#prepared.take(owner, options, plan.mode !== 'unsupported')
        : null;
      this.#prepared.drop();
      this.#meeting = new LiveMeeting(this.#needs, {
        options,
        owner,
        push: this.#pushTo(owner),
        plan,
        streams,
        breaksBefore: this.#breaksBefore(options),
        between: this.#between,
      });
      return await this.#meeting.start();
    } catch (failure) {
      const { noteId = null, sessionId } = options;
      log('session-start-failed', { noteId, sessionId, error: messageOf(failure) });
      logger.error('Meeting transcription start error', { error: messageOf(failure) });
      await this.#end(sessionId, (meeting) => meeting.rollBack());
      return toIpcFailure(failure);
    }
  }

  async #stopMeetingTranscription(sessionId: string): Promise<MeetingStopResult> {
    return (await this.#end(sessionId, (meeting, callEnd) => meeting.stop(callEnd))) ?? { success: true };
  }

  async #end<Result>(
    sessionId: string,
    end: (meeting: LiveMeeting, callEnd: CallEnd | null) => Promise<Result>,
  ): Promise<Result | null> {
    const endedAt = Date.now();
    const callEnd = this.#needs.watcher.endRecordingSession(sessionId);
    this.#needs.watcher.setUserRecording(false);
    try {
      return this.#meeting && (await end(this.#meeting, callEnd));
    } finally {
      if (this.#meeting) {
        const { noteId, breaks } = this.#meeting;
        this.#ended.set(noteId, { breaks, endedAt });
      }
      this.#meeting = null;
      this.#isBusy = false;
    }
  }

  /**
   * A break is no part of a meeting, and nothing in a transcript tells a brief one from a silence. So the recording that
   * follows it takes up the time of the one before.
   */
  #breaksBefore({ noteId = null }: MeetingStartOptions): number {
    if (noteId === null) return 0;
    const latest = this.#ended.get(noteId);
    const { breaks, endedAt } = latest ?? {
      breaks: 0,
      endedAt: recordedUntil(this.#needs.archive.read(noteId)) ?? -Infinity,
    };
    // What was heard since then waits for this recording
    const length = latest && this.#between.since !== null ? 0 : Date.now() - endedAt;
    if (length > LONGEST_PAUSE_SECONDS * 1000) return 0;
    const behind = breaks + Math.max(0, length - BREAK_LEFT_MS);
    return clamp(Date.now() - this.#saidUntil(noteId), 0, behind);
  }

  /** The meeting may have gone on on another device, and what is said now follows that. */
  #saidUntil(noteId: number): number {
    const lines = this.#needs.noteLines.read(noteId);
    const origin = timelineOrigin(this.#needs.archive.read(noteId)) ?? originOfLines(lines) ?? -Infinity;
    return toTimeline(lines, origin).reduce(
      (last, { end }) => Math.max(last, origin + end * 1000),
      -Infinity,
    );
  }

  #pushTo(window: ShellWindow): PushToOwner {
    return this.#needs.push.to.bind(null, window) as PushToOwner;
  }
}
