import { join } from 'node:path';
import { clamp } from '../../../shared/clamp.ts';
import {
  getModelRuntime,
  getModelType,
  getSherpaModelType,
} from '../../../shared/speech/parakeetModelInfo.ts';

export interface ServedModel {
  id: string;
  folder: string;
  /** The one language a model without language detection is started for. */
  language: string | null;
}

const OFFLINE_WORK_THREADS = 3;
/** Longer than one chunk of the streaming models, or the last words are lost. */
const ONLINE_END_TAIL_PADDING_S = 0.6;

/** How many threads decode one clip, and how many clips the offline server may decode at once beside each other. */
export function shareProcessors(processors: number): { threads: number; decodes: number } {
  const threads = clamp(Math.floor(processors * 0.75), 1, 4);
  return { threads, decodes: clamp(Math.floor(processors / threads), 1, OFFLINE_WORK_THREADS) };
}

export function buildParakeetWsArgs(
  { id, folder, language }: ServedModel,
  { port, threads }: { port: number; threads: number },
): string[] {
  const decoder = getSherpaModelType(id);
  const common = [`--port=${port}`, `--num-threads=${threads}`];
  return [
    `--tokens=${join(folder, 'tokens.txt')}`,
    ...modelArgs({ id, folder, language }),
    ...(getModelRuntime(id) === 'offline'
      ? [
          ...(decoder ? [`--model-type=${decoder}`] : []),
          ...common,
          `--num-work-threads=${OFFLINE_WORK_THREADS}`,
        ]
      : [
          ...common,
          '--num-work-threads=2',
          // The default of ten slows down a clip that is sent at once.
          '--loop-interval-ms=2',
          `--end-tail-padding=${ONLINE_END_TAIL_PADDING_S}`,
          // The server's own warm-up stops it for most kinds of model.
          '--warm-up=0',
        ]),
  ];
}

function modelArgs({ id, folder, language }: ServedModel): string[] {
  const file = (name: string) => join(folder, `${name}.int8.onnx`);
  return getModelType(id) === 'cohere-transcribe'
    ? [
        `--cohere-transcribe-encoder=${file('encoder')}`,
        `--cohere-transcribe-decoder=${file('decoder')}`,
        `--cohere-transcribe-language=${language}`,
      ]
    : ['encoder', 'decoder', 'joiner'].map((part) => `--${part}=${file(part)}`);
}
