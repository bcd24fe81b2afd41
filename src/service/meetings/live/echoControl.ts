import type { Logger } from '../../../shared/logger.ts';
import { MEETING_BYTES_PER_SECOND } from '../../../shared/speech/audioUtils.ts';
import { MeetingEchoLeakDetector } from '../sound/meetingEchoLeakDetector.ts';
import { computeChunkStats, resolveMicChunkAction } from '../sound/meetingMicGate.ts';
import type { MeetingAecManager } from '../systemAudio/meetingAecManager.ts';
import type { MicSegmentSuppression } from './records.ts';

export type EchoCanceller = Pick<
  MeetingAecManager,
  'start' | 'stop' | 'processSystemBuffer' | 'processMicBuffer'
>;

interface EchoControlNeeds {
  canceller: EchoCanceller;
  /** The system's sound comes in periods, so the microphone is judged only once that of its moment is here. */
  waitsForReference: boolean;
  /** The microphone's sound for the transcriber. */
  onMicChunk(bytes: Uint8Array): void;
  /** A chunk that was nothing but echo. */
  onMuted(byteLength: number): void;
  logger: Logger;
}

/** What the transcribers ask about the echo. */
export type EchoEvidence = Pick<
  EchoControl,
  'isSystemSpeakingSince' | 'mayHearEcho' | 'gateMic' | 'isMicMostlyEcho' | 'judgeMicLine'
>;

const MEETING_MIC_REFERENCE_ALIGNMENT_MS = 320;
const MEETING_MIC_BLEED_LOOKBACK_MS = 500;
/** The detector's limits are made for pieces of 33 ms. */
const PIECE_BYTES = 1600;

/** Keeps the loudspeakers out of one meeting's microphone: by the canceller, or without it by muting. */
export class EchoControl {
  readonly #needs: EchoControlNeeds;
  readonly #detector = new MeetingEchoLeakDetector();
  readonly #waiting: Array<{ bytes: Uint8Array; queuedAt: number; analysisOnly: boolean }> = [];
  #isCancelling = false;

  constructor(needs: EchoControlNeeds) {
    this.#needs = needs;
  }

  async startCanceller(): Promise<void> {
    const { canceller, logger, onMicChunk } = this.#needs;
    try {
      this.#isCancelling = await canceller.start({
        // The faint rest of an echo is enough for a recogniser to make up words.
        onMicChunk: (bytes) => onMicChunk(this.gateMic(bytes)),
        onWarning: (warning) => logger.debug('Meeting AEC helper warning', warning, 'meeting'),
        onError: (error) => this.#doWithoutCanceller(error.message),
      });
      if (this.#isCancelling) logger.info('Meeting AEC helper started', {}, 'meeting');
    } catch (error) {
      logger.warn('Meeting AEC helper start failed', { error }, 'meeting');
    }
  }

  /** Only real chunks: silence that fills a gap says nothing about what the microphone hears now. */
  takeSystem(bytes: Uint8Array): void {
    this.#detector.recordSystemChunk(bytes);
    if (this.#isCancelling && !this.#needs.canceller.processSystemBuffer(bytes)) this.#doWithoutCanceller();
    this.#flush();
  }

  takeMic(bytes: Uint8Array): void {
    if (this.#isCancelling && !this.#needs.canceller.processMicBuffer(bytes)) this.#doWithoutCanceller();
    if (this.#isCancelling || this.#needs.waitsForReference) {
      // Counted from its first piece, whose echo would else be older than the detector looks back
      const queuedAt = Date.now() - ((bytes.byteLength - PIECE_BYTES) / MEETING_BYTES_PER_SECOND) * 1000;
      this.#waiting.push({ bytes, queuedAt, analysisOnly: this.#isCancelling });
      this.#flush();
    } else {
      this.#passOn(bytes);
    }
  }

  /** Everything that still waits is passed on first. */
  async stop(): Promise<void> {
    this.#flush(Number.POSITIVE_INFINITY);
    await this.#needs.canceller.stop();
  }

  isSystemSpeakingSince(start: number): boolean {
    return this.#detector.isSystemSpeaking(start);
  }

  /** The loudspeakers play, or have just now. */
  mayHearEcho(): boolean {
    return this.isSystemSpeakingSince(Date.now() - MEETING_MIC_BLEED_LOOKBACK_MS);
  }

  /** Silence in the place of a chunk in which the user cannot have spoken. */
  gateMic(bytes: Uint8Array): Uint8Array {
    const chunk = {
      ...computeChunkStats(bytes),
      mode: 'streaming',
      source: 'mic',
      isSystemSpeaking: () => this.mayHearEcho(),
    } as const;
    return resolveMicChunkAction(chunk).action === 'zero' ? new Uint8Array(bytes.byteLength) : bytes;
  }

  isMicMostlyEcho(): boolean {
    return this.#detector.isMicProbablyRenderBleed();
  }

  /**
   * The verdict is on the sound before the canceller. What is still heard after it may be the user's answer to the
   * others, so then only a matching text drops the line.
   */
  judgeMicLine(start: number | undefined): MicSegmentSuppression {
    const verdict = this.#detector.shouldSuppressMicSegment(start);
    return this.#isCancelling ? { ...verdict, suppress: false } : verdict;
  }

  #doWithoutCanceller(error = 'It takes no more sound'): void {
    this.#needs.logger.warn('Meeting AEC helper disabled', { error }, 'meeting');
    this.#isCancelling = false;
    void this.#needs.canceller.stop();
  }

  #flush(until = Date.now() - MEETING_MIC_REFERENCE_ALIGNMENT_MS): void {
    for (let next = this.#waiting[0]; next && next.queuedAt <= until; next = this.#waiting[0]) {
      this.#waiting.shift();
      if (next.analysisOnly) this.#findEchoes(next.bytes);
      else this.#passOn(next.bytes);
    }
  }

  /** Has every piece judged, and answers where those begin that are nothing but echo. */
  #findEchoes(bytes: Uint8Array): number[] {
    const starts: number[] = [];
    for (let start = 0; start < bytes.byteLength; start += PIECE_BYTES) {
      const piece = bytes.subarray(start, start + PIECE_BYTES);
      if (this.#detector.analyzeMicChunk(piece)?.shouldMute) starts.push(start);
    }
    return starts;
  }

  #passOn(bytes: Uint8Array): void {
    const echoes = this.#findEchoes(bytes);
    if (echoes.length * PIECE_BYTES >= bytes.byteLength) {
      this.#needs.onMuted(bytes.byteLength);
      return;
    }
    // A copy, because the raw capture may still be writing these bytes
    const cleaned = new Uint8Array(bytes);
    for (const start of echoes) cleaned.fill(0, start, start + PIECE_BYTES);
    this.#needs.onMicChunk(cleaned);
  }
}
