import { createAbortError } from '../../../shared/async/abortError.ts';
import { mapWithConcurrency } from '../../../shared/async/mapWithConcurrency.ts';
import { codedError } from '../../../shared/codedError.ts';
import type { ParakeetModelInfo } from '../../../shared/config/modelRegistry/modelEntries.ts';
import {
  getModelRuntime,
  getModelType,
  isOnlineParakeetModel,
  resolveModelLanguage,
} from '../../../shared/speech/parakeetModelInfo.ts';
import { planChunks } from '../../../shared/speech/planChunks.ts';
import { computeFloat32RMS, wavToFloat32Samples, wavToInt16Samples } from '../../../shared/speech/wav.ts';
import type { ServerStart } from '../../core/processes/sharedServer.ts';
import { toEngineWav } from '../audio/ffmpegUtils.ts';
import type { SpeechModelStore } from '../models/speechModelStore.ts';
import { modelMissing } from '../transcriptionFailure.ts';
import type { OnlineStreamCallbacks, OnlineTranscriptionStream } from './onlineTranscriptionStream.ts';
import { SAMPLE_RATE } from './parakeetConnection.ts';
import type { ServedModel } from './parakeetWsArgs.ts';
import {
  type DecodedAudio,
  getWsBinaryPath,
  maxConcurrentDecodes,
  ParakeetWsServer,
  type ParakeetWsServerNeeds,
} from './parakeetWsServer.ts';

const MAX_SEGMENT_SECONDS = 15;
/** Longer segments mean fewer cuts inside words. */
const COHERE_MAX_SEGMENT_SECONDS = 30;
/** Streaming models take audio of any length; this bounds the memory. */
const ONLINE_MAX_SEGMENT_SECONDS = 600;
/**
 * Near the end of a segment a pause as long as that between two sentences is looked for: a word that is cut in two is
 * lost, and a sentence becomes two.
 */
const PAUSE = { searchSeconds: 5, seconds: 0.3 } as const;
/** Below -60 dB nobody has spoken. */
const SILENCE_RMS_THRESHOLD = 0.001;

export interface ClipOptions {
  model: string;
  language?: string | undefined;
  signal?: AbortSignal | undefined;
}

/** In seconds, of the longest clip that a model takes at once. */
function longestSegment(model: string): number {
  if (isOnlineParakeetModel(model)) return ONLINE_MAX_SEGMENT_SECONDS;
  return getModelType(model) === 'cohere-transcribe' ? COHERE_MAX_SEGMENT_SECONDS : MAX_SEGMENT_SECONDS;
}

const isAudible = (samples: Float32Array) => computeFloat32RMS(samples) >= SILENCE_RMS_THRESHOLD;

/** Turns recordings of any length and format into text on the sherpa server. */
export class ParakeetServerManager {
  readonly wsServer: ParakeetWsServer;
  readonly #needs: ParakeetWsServerNeeds;
  readonly #models: SpeechModelStore<ParakeetModelInfo>;
  #users = 0;

  constructor(needs: ParakeetWsServerNeeds, models: SpeechModelStore<ParakeetModelInfo>) {
    this.#needs = needs;
    this.#models = models;
    this.wsServer = new ParakeetWsServer(needs);
  }

  async startServer(id: string, language?: string | null): Promise<ServerStart> {
    try {
      this.#assertAvailable(id);
      await this.wsServer.start(this.#serve(id, language));
      return { success: true, port: this.wsServer.getStatus().port ?? 0 };
    } catch (failure) {
      const reason = (failure as Error).message;
      this.#needs.logger.error('Failed to start parakeet WS server', { model: id, reason });
      return { success: false, reason };
    }
  }

  /** For a server that no setting asks for any more: a meeting or an upload may still be using it. */
  async stopServerUnlessInUse(): Promise<void> {
    if (this.#users === 0) await this.wsServer.stop();
  }

  async createOnlineStream(id: string, callbacks: OnlineStreamCallbacks): Promise<OnlineTranscriptionStream> {
    this.#assertAvailable(id);
    const stream = await this.#use(() => this.wsServer.createOnlineStream(this.#serve(id), callbacks));
    void this.#use(() => stream.ended);
    return stream;
  }

  /** Fails with an `AbortError` when the signal fires. */
  transcribe(audio: Uint8Array, options: ClipOptions): Promise<DecodedAudio> {
    return this.#use(() => this.#transcribe(audio, options));
  }

  async #transcribe(audio: Uint8Array, { model: id, language, signal }: ClipOptions): Promise<DecodedAudio> {
    const { logger } = this.#needs;
    if (!this.#models.isModelDownloaded(id))
      throw codedError(`Parakeet model "${id}" not downloaded`, modelMissing('Parakeet', id));
    assertNotCancelled(signal);
    const wav = await toEngineWav(audio, { signal, logger });
    const model = this.#serve(id, language);
    await this.wsServer.start(model, signal);
    const samples = wavToFloat32Samples(wav);
    if (!isAudible(samples)) return { text: '', elapsed: 0 };

    const cuts = planChunks(wavToInt16Samples(wav), longestSegment(id), PAUSE.searchSeconds, PAUSE.seconds);
    // Views, so a long recording is in memory only once.
    const segments = [...cuts].map(([start, end]) => samples.subarray(start, end));
    const facts = { audioSeconds: samples.length / SAMPLE_RATE, segments: segments.length };
    logger.debug('Parakeet transcription', { model: id, ...facts }, 'whisper');
    const decoded = await mapWithConcurrency(segments, maxConcurrentDecodes(id), (segment) =>
      this.#decode(model, segment, segments.length > 1, signal),
    );
    return {
      text: decoded.flatMap(({ text }) => text || []).join(' '),
      elapsed: decoded.reduce((sum, { elapsed }) => sum + elapsed, 0),
      ...(decoded.some(({ truncated }) => truncated) && { truncated: true }),
    };
  }

  /** Tries audible audio twice: taking an empty answer for silence would lose what was said. */
  async #decode(
    model: ServedModel,
    samples: Float32Array,
    isPart: boolean,
    signal: AbortSignal | undefined,
  ): Promise<DecodedAudio> {
    assertNotCancelled(signal);
    const first = await this.wsServer.transcribe(model, samples, signal);
    if (first.text || !isAudible(samples)) return first;
    assertNotCancelled(signal);
    const warn = (message: string) =>
      this.#needs.logger.warn(message, { audioSeconds: samples.length / SAMPLE_RATE }, 'whisper');
    warn(
      isPart
        ? 'Parakeet segment returned empty text, retrying'
        : 'Parakeet returned empty text for non-silent audio, retrying',
    );
    const second = await this.wsServer.transcribe(model, samples, signal);
    const answer = { ...second, elapsed: first.elapsed + second.elapsed };
    // A whole recording without a word is nothing that was cut off.
    if (second.text || !isPart) return answer;
    warn('Parakeet segment still empty after retry; transcript truncated');
    return { ...answer, truncated: true };
  }

  async #use<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#users++;
    try {
      return await work();
    } finally {
      this.#users--;
    }
  }

  #assertAvailable(id: string): void {
    if (!getWsBinaryPath(getModelRuntime(id))) throw new Error('parakeet WS server binary not found');
    if (!this.#models.isModelDownloaded(id)) throw new Error(`Model "${id}" not downloaded`);
  }

  #serve(id: string, language?: string | null): ServedModel {
    return { id, folder: this.#models.getModelPath(id), language: resolveModelLanguage(id, language) };
  }
}

function assertNotCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw createAbortError('Parakeet transcription cancelled');
}
