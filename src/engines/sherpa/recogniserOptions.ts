import { existsSync } from 'node:fs';
import { parseArgs } from 'node:util';
import type { RecogniserConfig } from './addon.ts';

export const SAMPLE_RATE = 16_000;

const MODEL_FILES = [
  ...['tokens', 'encoder', 'decoder', 'joiner'],
  ...['cohere-transcribe-encoder', 'cohere-transcribe-decoder'],
];

export interface ServerOptions {
  port: number;
  config: RecogniserConfig;
  /** Seconds of silence after the last audio of a stream, which push its last words through the model. */
  endTailPadding: number;
}

/** The command line of both speech servers. Options that only tune another server's threads are passed over. */
export function parseServerOptions(args: string[]): ServerOptions {
  const { values } = parseArgs({ args, strict: false });
  const option = (name: string) => String(values[name] ?? '');
  const missing = MODEL_FILES.find(
    (name) => (name === 'tokens' || name in values) && !existsSync(option(name)),
  );
  if (missing) throw new Error(`--${missing}: '${option(missing)}' does not exist`);

  const cohereTranscribe = {
    encoder: option('cohere-transcribe-encoder'),
    decoder: option('cohere-transcribe-decoder'),
    language: option('cohere-transcribe-language'),
    usePunct: 1,
    useItn: 1,
  };
  const transducer = { encoder: option('encoder'), decoder: option('decoder'), joiner: option('joiner') };
  return {
    port: Number(option('port') || 6006),
    endTailPadding: Number(option('end-tail-padding') || 0.8),
    config: {
      // A model that wants more features says so itself.
      featConfig: { sampleRate: SAMPLE_RATE, featureDim: 80 },
      modelConfig: {
        tokens: option('tokens'),
        numThreads: Number(option('num-threads') || 1),
        modelType: option('model-type'),
        ...(cohereTranscribe.encoder ? { cohereTranscribe } : { transducer }),
      },
    },
  };
}
