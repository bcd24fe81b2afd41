import { setTimeout as pause } from 'node:timers/promises';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { attempt } from '../../../shared/attempt.ts';
import type { TranscriptBusyState } from '../../../shared/bridge/meetingRecords.ts';
import type {
  CancelMeetingReprocessResult,
  MeetingReprocessStateEvent,
  ReprocessQueueStatus,
} from '../../../shared/bridge/postMeetingRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { archiveAudioSeconds, NO_ENGINE } from '../../../shared/meetings/audioMeta.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { Push } from '../../core/hub/hub.ts';
import { positiveIdOrNull } from '../../storage/values.ts';
import type { MeetingAudioArchive } from '../archive/meetingAudioArchive.ts';
import type { LogMeetingEvent } from '../capture/records.ts';
import type { JobNeeds, JobResult } from '../pass/reprocessMeetingNote.ts';
import { type PassOutcome, QueueStatus } from './queueStatus.ts';
import type { WrapUps } from './wrapUps.ts';

const REPROCESS_RECORDING_POLL_MS = 2000;

export type PassRun = Pick<JobNeeds, 'signal' | 'resumesFrom' | 'onProgress'>;

export interface ReprocessQueueNeeds {
  archive: Pick<MeetingAudioArchive, 'read' | 'isUnprocessed' | 'markReprocessSkipped' | 'beginPass'>;
  /** False while the built-in helper or its speech model is missing. */
  canRunPass(): boolean;
  /** Whether a pass would find something that nobody has written down. */
  lacksWords(noteId: number): boolean;
  runPass(noteId: number, run: PassRun): Promise<JobResult>;
  onDone(noteId: number, splitNoteId: number | null): void;
  isAnyRecording(): boolean;
  isNoteRecording(noteId: number): boolean;
  wrapUps: Pick<WrapUps, 'idle' | 'isRunning'>;
  titleOf(noteId: number): string | null;
  push: Push;
  log: LogMeetingEvent;
  logger: Logger;
  recordingCheckMs?: number;
}

/** A note's place in the line. It holds the note's transcript until it is taken out of the queue. */
interface ReprocessTicket {
  noteId: number;
}

/** Runs one pass at a time, and none while a meeting records: live transcription needs the processor and the memory. */
export class ReprocessQueue {
  /** Also carries uploads and whatever else loads a large model. */
  readonly chain = new SerialQueue();
  readonly #needs: ReprocessQueueNeeds;
  readonly #status = new QueueStatus();
  readonly #waiting = new Map<number, ReprocessTicket>();
  readonly #ending = new AbortController();
  #running: ReprocessTicket | null = null;

  constructor(needs: ReprocessQueueNeeds) {
    this.#needs = needs;
  }

  /** Fires when the application ends. */
  get ending(): AbortSignal {
    return this.#ending.signal;
  }

  /** A note that waits already is not added again: its pass reads the latest request when it begins. */
  queueMeetingReprocess(noteId: number): void {
    if (this.#waiting.has(noteId) || this.ending.aborted) return;
    const ticket = { noteId };
    this.#waiting.set(noteId, ticket);
    this.#status.queued(noteId, archiveAudioSeconds(this.#needs.archive.read(noteId)));
    this.#tellState({ noteId, state: 'queued' });
    this.#tellStatus();
    if (this.#needs.canRunPass()) void this.chain.run(() => this.#takeTurn(ticket));
    else this.#passOver(ticket);
  }

  /**
   * Nothing will be rewritten, so the transcript is not locked through the next meeting. A model that comes later is no
   * reason to change what the user knows by then; it only writes what is missing.
   */
  #passOver(ticket: ReprocessTicket): void {
    const { archive, lacksWords } = this.#needs;
    if (!lacksWords(ticket.noteId)) archive.markReprocessSkipped(ticket.noteId, NO_ENGINE);
    this.#finish(ticket, 'skipped', { reason: null });
  }

  /** Its turn may have come while the note lay in Recently deleted, where no pass touches it. */
  noteRestored(noteId: number): void {
    if (this.#needs.archive.isUnprocessed(noteId) && !this.holds(noteId)) this.queueMeetingReprocess(noteId);
  }

  /** A pass that has begun stops only for a recording. */
  cancelMeetingReprocess(noteId: number): CancelMeetingReprocessResult {
    const { archive, log, logger } = this.#needs;
    if (positiveIdOrNull(noteId) === null) return { success: false, reason: 'invalid-note' };
    if (this.#running?.noteId === noteId) return { success: false, reason: 'running' };
    if (!this.#waiting.delete(noteId)) return { success: false, reason: 'not-queued' };
    this.#status.cancelled(noteId);
    const requestId = archive.read(noteId)?.pendingRequest?.id ?? null;
    try {
      archive.markReprocessSkipped(noteId, 'cancelled', {}, requestId);
    } catch (error) {
      const about = { noteId, error: messageOf(error) };
      logger.warn('Clearing a cancelled reprocess request failed', about, 'meeting-audio');
    }
    log('reprocess-cancelled', { noteId, requestId });
    this.#tellStatus();
    this.#tellState({ noteId, state: 'cancelled' });
    return { success: true };
  }

  holds(noteId: number): boolean {
    return this.#waiting.has(noteId) || this.#running?.noteId === noteId;
  }

  /** A pass takes over what is changed until it runs, and writes the whole transcript once it has. */
  locksTranscript(noteId: number): boolean {
    return this.transcriptBusyState(noteId) === 'running';
  }

  /** The transcript of a note that records belongs to the recording. */
  transcriptBusyState(noteId: number): TranscriptBusyState | null {
    if (!this.holds(noteId) || this.#needs.isNoteRecording(noteId)) return null;
    return this.#running?.noteId === noteId ? 'running' : 'queued';
  }

  getReprocessQueueStatus(): ReprocessQueueStatus {
    return this.#status.snapshot((noteId) => attempt(() => this.#needs.titleOf(noteId), null));
  }

  /** A recording that has just stopped counts too: its note holds lines whose audio is not in the archive yet. */
  async waitForMeetingRecordingsToStop(isWanted = () => true): Promise<void> {
    const { isAnyRecording, wrapUps, recordingCheckMs = REPROCESS_RECORDING_POLL_MS } = this.#needs;
    while (isWanted() && (isAnyRecording() || wrapUps.isRunning)) {
      await (isAnyRecording() ? pause(recordingCheckMs, null, { signal: this.ending }) : wrapUps.idle());
    }
  }

  /** What is unfinished is found again at the next start. */
  async stop(): Promise<void> {
    this.#ending.abort();
    if (this.#running) await this.chain.idle();
  }

  async #takeTurn(ticket: ReprocessTicket): Promise<void> {
    const { noteId } = ticket;
    const isWanted = () => this.#waiting.get(noteId) === ticket && !this.ending.aborted;
    try {
      while (isWanted()) {
        await this.waitForMeetingRecordingsToStop(isWanted);
        if (isWanted()) await this.#runMeetingReprocess(ticket);
      }
    } catch (failure) {
      if (this.ending.aborted) return;
      const about = { noteId, error: messageOf(failure) };
      this.#finish(ticket, 'failed');
      this.#needs.log('reprocess-failed', about);
      this.#needs.logger.warn('Meeting reprocess failed; the live transcript stays', about, 'meeting-audio');
    }
  }

  async #runMeetingReprocess(ticket: ReprocessTicket): Promise<void> {
    const {
      archive,
      runPass,
      isAnyRecording,
      onDone,
      recordingCheckMs = REPROCESS_RECORDING_POLL_MS,
    } = this.#needs;
    const { noteId } = ticket;
    const recording = new AbortController();
    const watch = setInterval(() => isAnyRecording() && recording.abort(), recordingCheckMs);
    this.#waiting.delete(noteId);
    this.#running = ticket;
    this.#status.started(noteId);
    this.#tellStatus();
    this.#tellState({ noteId, state: 'running' });
    try {
      const result = await runPass(noteId, {
        signal: AbortSignal.any([recording.signal, this.ending]),
        resumesFrom: archive.beginPass(noteId),
        onProgress: (progress) => this.#tellState({ noteId, state: 'running', ...progress }),
      });
      if (!result || 'skipped' in result)
        return this.#finish(ticket, 'skipped', { reason: result?.skipped ?? null });
      this.#finish(ticket, 'done');
      onDone(noteId, result.splitNoteId);
    } catch (failure) {
      if (!recording.signal.aborted) throw failure;
      this.#stepAside(ticket);
    } finally {
      clearInterval(watch);
    }
  }

  /** A second ticket of the note gives way to this one, which then runs the latest request. */
  #stepAside(ticket: ReprocessTicket): void {
    const { noteId } = ticket;
    this.#running = null;
    this.#waiting.set(noteId, ticket);
    this.#needs.log('reprocess-deferred', { noteId, reason: 'recording-started' });
    this.#status.deferred(noteId);
    this.#tellStatus();
    this.#tellState({ noteId, state: 'queued' });
  }

  /** Lets go of the note first, so that the last push reads it as editable. */
  #finish(ticket: ReprocessTicket, outcome: PassOutcome, more: { reason?: string | null } = {}): void {
    const { noteId } = ticket;
    if (this.#running === ticket) this.#running = null;
    if (this.#waiting.get(noteId) === ticket) this.#waiting.delete(noteId);
    this.#status.finished(noteId, outcome);
    this.#tellStatus();
    this.#tellState({ noteId, state: outcome, ...more });
  }

  #tellState(event: MeetingReprocessStateEvent): void {
    this.#needs.push.broadcastToWindows('onMeetingReprocessState', {
      ...event,
      busy: this.transcriptBusyState(event.noteId),
    });
  }

  #tellStatus(): void {
    this.#needs.push.broadcastToWindows('onReprocessQueueStatus', this.getReprocessQueueStatus());
  }
}
