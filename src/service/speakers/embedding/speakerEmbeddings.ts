import { open } from 'node:fs/promises';
import type { Logger } from '../../../shared/logger.ts';
import { pcm16ToFloat32 } from '../../../shared/speech/wav.ts';
import type { OnnxWorkerClient } from '../../core/onnx/onnxWorkerClient.ts';
import type { DiarizationModels } from '../diarization/diarizationModels.ts';

export const SAMPLE_RATE = 16_000;
export const MIN_SEGMENT_SECONDS = 1.5;
export const MAX_EMBEDDING_SECONDS = 8;

/** Enough for every chunk that a converter writes before the samples. */
const HEADER_BYTES = 4096;

/** Takes 16 kHz mono samples. Null for a clip that is too short to tell a voice by. */
export type Embed = (samples: Float32Array) => Promise<Float32Array | null>;

interface SpeakerEmbeddingsNeeds {
  models: Pick<DiarizationModels, 'pathOf' | 'has'>;
  onnx: Pick<OnnxWorkerClient, 'request'>;
  logger: Logger;
}

function parseWavHeader(header: Buffer): { rate: number; dataStart: number } {
  let rate = SAMPLE_RATE;
  for (let at = 12; at < header.length - 8; at += 8 + header.readUInt32LE(at + 4)) {
    const id = header.toString('ascii', at, at + 4);
    if (id === 'fmt ' && at + 16 <= header.length) rate = header.readUInt32LE(at + 12);
    if (id === 'data') return { rate, dataStart: at + 8 };
  }
  return { rate, dataStart: 44 };
}

/** What lies past the end of the file is silence. */
async function readWindow(wavPath: string, start: number, end: number): Promise<Float32Array> {
  const file = await open(wavPath);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEADER_BYTES), 0, HEADER_BYTES, 0);
    const { rate, dataStart } = parseWavHeader(buffer.subarray(0, bytesRead));
    const first = Math.max(0, Math.floor(start * rate));
    const bytes = Buffer.alloc(2 * (Math.floor(end * rate) - first));
    await file.read(bytes, 0, bytes.length, dataStart + 2 * first);
    return pcm16ToFloat32(bytes);
  } finally {
    await file.close();
  }
}

/** Turns speech into the 512 values that voices are compared by. The model runs in the worker process. */
export class SpeakerEmbeddings {
  readonly #needs: SpeakerEmbeddingsNeeds;
  #loaded: Promise<void> | null = null;

  constructor(needs: SpeakerEmbeddingsNeeds) {
    this.#needs = needs;
  }

  isAvailable(): boolean {
    return this.#needs.models.has('embedding');
  }

  /** Of a longer clip, its last eight seconds. */
  readonly extractEmbeddingFromSamples: Embed = async (samples) => {
    if (samples.length < MIN_SEGMENT_SECONDS * SAMPLE_RATE) return null;
    return this.#extract(samples.subarray(-MAX_EMBEDDING_SECONDS * SAMPLE_RATE));
  };

  /** The same for a stretch of a 16 kHz mono WAV file, in seconds. */
  async extractEmbedding(wavPath: string, start: number, end: number): Promise<Float32Array | null> {
    if (end - start < MIN_SEGMENT_SECONDS) return null;
    return this.#extract(await readWindow(wavPath, Math.max(start, end - MAX_EMBEDDING_SECONDS), end));
  }

  async #extract(samples: Float32Array): Promise<Float32Array | null> {
    this.#loaded ??= this.#load().catch((error) => {
      this.#loaded = null;
      throw error;
    });
    await this.#loaded;
    const samplesBuffer = samples.slice().buffer;
    const { embeddingBuffer } = await this.#needs.onnx.request('speaker.extract', { samplesBuffer });
    return embeddingBuffer ? new Float32Array(embeddingBuffer) : null;
  }

  async #load(): Promise<void> {
    const { models, onnx, logger } = this.#needs;
    const modelPath = models.pathOf('embedding');
    if (!this.isAvailable()) throw new Error(`Speaker embedding model not found at ${modelPath}`);
    logger.debug('speaker-embeddings loading model', { modelPath });
    await onnx.request('speaker.load', { modelPath });
    logger.debug('speaker-embeddings model loaded');
  }
}
