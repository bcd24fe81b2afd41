import { createRequire } from 'node:module';
import type { InferenceSession, Tensor } from 'onnxruntime-node';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { DiarizationModels } from '../diarization/diarizationModels.ts';
import { SAMPLE_RATE } from '../embedding/speakerEmbeddings.ts';

type Runtime = typeof import('onnxruntime-node');

/** How likely the next window of one stream is speech. It remembers the windows before. */
export type HearSpeech = (window: Float32Array) => Promise<number>;

/** The graph is tiny: a pool of threads would gain nothing. */
const VAD_SESSION_OPTIONS = {
  intraOpNumThreads: 1,
  interOpNumThreads: 1,
  executionMode: 'sequential',
} as const;
const DEFAULT_VAD_STATE_SHAPE = [2, 1, 64];

const isState = (name: string) => /state|h|c/i.test(name);
const isSampleRate = (name: string) => /sr|sample.?rate/i.test(name);
const bare = (name: string) => name.toLowerCase().replace(/[^a-z\d]/g, '');

/** The versions of the model answer `h` with `hn` or `new_h`, and `state` with `stateN`. */
function successorOf(state: string, outputs: readonly string[]): string | undefined {
  const states = outputs.filter(isState);
  return (
    states.find((name) => bare(name).startsWith(bare(state))) ??
    states.find((name) => bare(name).endsWith(bare(state)))
  );
}

function listener({ Tensor }: Runtime, session: InferenceSession): HearSpeech {
  const { inputNames, outputNames, inputMetadata } = session;
  const states = inputNames.filter(isState);
  const audio = inputNames.find((name) => !isState(name) && !isSampleRate(name));
  const probability = outputNames.find((name) => !isState(name)) ?? outputNames[0] ?? '';
  const feeds: Record<string, Tensor> = {};
  for (const input of inputMetadata) {
    const declared = input.isTensor ? input.shape.map((size) => (Number(size) > 0 ? Number(size) : 1)) : [];
    const shape = declared.length > 0 ? declared : DEFAULT_VAD_STATE_SHAPE;
    if (isSampleRate(input.name))
      feeds[input.name] = new Tensor('int64', BigInt64Array.of(BigInt(SAMPLE_RATE)), [1]);
    else if (isState(input.name)) {
      feeds[input.name] = new Tensor('float32', new Float32Array(shape.reduce((a, b) => a * b)), shape);
    }
  }
  return async (window) => {
    if (audio === undefined) return 0;
    const answers = await session.run({
      ...feeds,
      [audio]: new Tensor('float32', window, [1, window.length]),
    });
    for (const state of states) {
      const next = answers[successorOf(state, outputNames) ?? ''];
      if (next) feeds[state] = next;
    }
    return Number(answers[probability]?.data[0]) || 0;
  };
}

/** The small model that tells speech from silence. It runs inside the service, and stays loaded once it is. */
export class VoiceActivity {
  readonly #models: Pick<DiarizationModels, 'pathOf' | 'has'>;
  readonly #logger: Logger;
  /** Null once it has failed to load: there is no build of it for some machines. */
  #runtime: Runtime | null | undefined;
  #session: InferenceSession | undefined;

  constructor(models: Pick<DiarizationModels, 'pathOf' | 'has'>, logger: Logger) {
    this.#models = models;
    this.#logger = logger;
  }

  get modelPath(): string {
    return this.#models.pathOf('vad');
  }

  isAvailable(): boolean {
    return this.#models.has('vad') && this.#loadRuntime() !== null;
  }

  /** For one new stream. Fails over a damaged model. */
  async open(): Promise<HearSpeech> {
    const runtime = this.#loadRuntime();
    if (!runtime) throw new Error('onnxruntime-node is not available');
    this.#session ??= await runtime.InferenceSession.create(this.modelPath, VAD_SESSION_OPTIONS);
    return listener(runtime, this.#session);
  }

  #loadRuntime(): Runtime | null {
    try {
      if (this.#runtime === undefined) this.#runtime = createRequire(import.meta.url)('onnxruntime-node');
    } catch (error) {
      this.#runtime = null;
      const facts = { error: messageOf(error), platform: process.platform, arch: process.arch };
      this.#logger.warn(
        'onnxruntime-node failed to load; live speaker identification disabled',
        facts,
        'speaker',
      );
    }
    return this.#runtime ?? null;
  }
}
