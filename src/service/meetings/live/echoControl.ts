import type { Logger } from '../../../shared/logger.ts';
import { MEETING_BYTES_PER_SECOND } from '../../../shared/speech/audioUtils.ts';
import { MeetingEchoLeakDetector } from '../sound/meetingEchoLeakDetector.ts';
import { computeChunkStats, resolveMicChunkAction } from '../sound/meetingMicGate.ts';
import { mayBeEcho } from '../sound/meetingMicHoldback.ts';
import type { MeetingAecManager } from '../systemAudio/meetingAecManager.ts';
import type { MeetingChunk, MicSegmentSuppression } from './records.ts';

export type EchoCanceller = Pick<
  MeetingAecManager,
  'start' | 'stop' | 'processSystemBuffer' | 'processMicBuffer'
>;

type HeardChunk = Required<Pick<MeetingChunk, 'bytes' | 'capturedAt'>>;

interface EchoControlNeeds {
  canceller: EchoCanceller;
  /** The system's sound comes in periods, so the microphone is judged only once that of its moment is here. */
  waitsForReference: boolean;
  /** The microphone's sound for the transcriber. */
  onMicChunk(chunk: HeardChunk): void;
  /** A chunk that was nothing but echo. */
  onMuted(byteLength: number): void;
  now(): number;
  logger: Logger;
}

/** What the transcribers ask about the echo. */
export type EchoEvidence = Pick<
  EchoControl,
  'mayHearEcho' | 'isUser' | 'gateMic' | 'isMicMostlyEcho' | 'judgeMicLine' | 'judgeMicTurn'
>;

const MEETING_MIC_REFERENCE_ALIGNMENT_MS = 320;
const MEETING_MIC_BLEED_LOOKBACK_MS = 500;
/** The detector's limits are made for pieces of 33 ms. */
const PIECE_BYTES = 1600;
const CLEANED_BYTES = PIECE_BYTES * 3;

export const msOf = (byteCount: number): number => (byteCount / MEETING_BYTES_PER_SECOND) * 1000;

/** Keeps the loudspeakers out of one meeting's microphone: by the canceller, or without it by muting. */
export class EchoControl {
  readonly #needs: EchoControlNeeds;
  readonly #detector = new MeetingEchoLeakDetector();
  readonly #waiting: Array<{ chunk: HeardChunk; analysisOnly: boolean }> = [];
  #isCancelling = false;
  #bytesInCanceller = 0;

  constructor(needs: EchoControlNeeds) {
    this.#needs = needs;
  }

  async startMeetingAec(): Promise<void> {
    const { canceller, logger } = this.#needs;
    try {
      this.#isCancelling = await canceller.start({
        onMicChunk: (bytes) => this.#takeCleaned(bytes),
        onWarning: (warning) => logger.debug('Meeting AEC helper warning', warning, 'meeting'),
        onError: (error) => this.#stopMeetingAec(error.message),
      });
      if (this.#isCancelling) logger.info('Meeting AEC helper started', {}, 'meeting');
    } catch (error) {
      logger.warn('Meeting AEC helper start failed', { error }, 'meeting');
    }
  }

  /** Only real chunks: silence that fills a gap says nothing about what the microphone hears now. */
  takeSystem(bytes: Uint8Array): void {
    this.#detector.recordSystemChunk(bytes, this.#needs.now());
    if (this.#isCancelling && !this.#needs.canceller.processSystemBuffer(bytes)) this.#stopMeetingAec();
    this.#flushPendingMeetingMicChunks();
  }

  takeMic(bytes: Uint8Array): void {
    const chunk = { bytes, capturedAt: this.#needs.now() - msOf(bytes.byteLength) };
    if (this.#isCancelling) {
      this.#bytesInCanceller += bytes.byteLength;
      if (!this.#needs.canceller.processMicBuffer(bytes)) this.#stopMeetingAec();
    }
    if (this.#isCancelling || this.#needs.waitsForReference) {
      this.#waiting.push({ chunk, analysisOnly: this.#isCancelling });
      this.#flushPendingMeetingMicChunks();
    } else {
      this.#passOn(chunk);
    }
  }

  /** Everything that still waits is passed on first. */
  async stop(): Promise<void> {
    this.#flushPendingMeetingMicChunks(Number.POSITIVE_INFINITY);
    await this.#needs.canceller.stop();
  }

  /** The loudspeakers played at that time, or just before. */
  mayHearEcho(at = this.#needs.now()): boolean {
    return this.#detector.isSystemSpeaking(at - MEETING_MIC_BLEED_LOOKBACK_MS, at);
  }

  /** What is loud behind the canceller, and was no echo before it. Known half a second later. */
  isUser(start: number, end: number): boolean {
    return this.#isCancelling && !mayBeEcho(this.#detector.judgeTurn(start, end));
  }

  /** Silence in the place of a chunk in which the user cannot have spoken. */
  gateMic({ bytes, capturedAt }: MeetingChunk): Uint8Array {
    const chunk = {
      ...computeChunkStats(bytes),
      mode: 'streaming',
      source: 'mic',
      isSystemSpeaking: () => this.mayHearEcho(capturedAt),
    } as const;
    return resolveMicChunkAction(chunk).action === 'zero' ? new Uint8Array(bytes.byteLength) : bytes;
  }

  isMicMostlyEcho(): boolean {
    return this.#detector.isMicProbablyRenderBleed(this.#needs.now());
  }

  /**
   * The verdict is on the sound before the canceller. What is still heard after it may be the user's answer to the
   * others, so then only a matching text drops the line.
   */
  judgeMicLine(start: number | undefined): MicSegmentSuppression {
    const verdict = this.#detector.shouldSuppressMicSegment(start, this.#needs.now());
    return this.#isCancelling ? { ...verdict, suppress: false } : verdict;
  }

  /** The same for what was said without a pause. It is either the user's or an echo. */
  judgeMicTurn(start: number, end: number): MicSegmentSuppression {
    const verdict = this.#detector.judgeTurn(start, end);
    return this.#isCancelling ? { ...verdict, suppress: false } : verdict;
  }

  /** It may have waited for the others' sound, and then comes all at once: what was said before they spoke is no echo. */
  #takeCleaned(bytes: Uint8Array): void {
    for (let start = 0; start < bytes.byteLength; start += CLEANED_BYTES) {
      const piece = bytes.subarray(start, start + CLEANED_BYTES);
      const chunk = { bytes: piece, capturedAt: this.#needs.now() - msOf(this.#bytesInCanceller) };
      this.#bytesInCanceller -= piece.byteLength;
      // The faint rest of an echo is enough for a recogniser to make up words.
      this.#needs.onMicChunk({ ...chunk, bytes: this.gateMic(chunk) });
    }
  }

  #stopMeetingAec(error = 'It takes no more sound'): void {
    this.#needs.logger.warn('Meeting AEC helper disabled', { error }, 'meeting');
    this.#isCancelling = false;
    void this.#needs.canceller.stop();
  }

  /** Counted from a chunk's first piece, whose echo would else be older than the detector looks back. */
  #flushPendingMeetingMicChunks(
    until = this.#needs.now() - MEETING_MIC_REFERENCE_ALIGNMENT_MS - msOf(PIECE_BYTES),
  ): void {
    for (let next = this.#waiting[0]; next && next.chunk.capturedAt <= until; next = this.#waiting[0]) {
      this.#waiting.shift();
      if (next.analysisOnly) this.#findEchoes(next.chunk);
      else this.#passOn(next.chunk);
    }
  }

  /** Has every piece judged, and answers where those begin that are nothing but echo. */
  #findEchoes({ bytes, capturedAt }: HeardChunk): number[] {
    const starts: number[] = [];
    for (let start = 0; start < bytes.byteLength; start += PIECE_BYTES) {
      const piece = bytes.subarray(start, start + PIECE_BYTES);
      const judged = this.#detector.analyzeMicChunk(piece, this.#needs.now(), capturedAt + msOf(start));
      if (judged?.shouldMute) starts.push(start);
    }
    return starts;
  }

  #passOn({ bytes, capturedAt }: HeardChunk): void {
    const echoes = this.#findEchoes({ bytes, capturedAt });
    if (echoes.length * PIECE_BYTES >= bytes.byteLength) {
      this.#needs.onMuted(bytes.byteLength);
      return;
    }
    // A copy, because the raw capture may still be writing these bytes
    const cleaned = new Uint8Array(bytes);
    for (const start of echoes) cleaned.fill(0, start, start + PIECE_BYTES);
    this.#needs.onMicChunk({ bytes: cleaned, capturedAt });
  }
}
