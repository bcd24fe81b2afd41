import type { Environment } from '../../../shared/brand.ts';
import { clamp } from '../../../shared/clamp.ts';
import { getAvailableParallelism } from '../../core/processes/availableParallelism.ts';

/** What the server takes when it is told no number. */
const DEFAULT_WHISPER_THREADS = 4;
const MAX_AUTO_WHISPER_THREADS = 12;
const MAX_MANUAL_WHISPER_THREADS = 64;
const AUTO_THREAD_RATIO = 0.75;

export interface ThreadResolution {
  /** Null leaves the number to the server. */
  threads: number | null;
  source: 'options' | 'env' | 'default' | 'invalid-env' | 'auto' | 'invalid-env-auto' | 'auto-fallback';
  availableParallelism: number;
}

interface Runtime {
  availableParallelism?: number;
  env?: Environment;
}

/** How many threads the server gets: the caller's number, else `WHISPER_THREADS`, else a share of the processors. */
export function resolveWhisperThreads(
  options: { threads?: number | undefined } = {},
  { availableParallelism = getAvailableParallelism(), env = process.env }: Runtime = {},
): ThreadResolution {
  const resolved = (threads: number | null, source: ThreadResolution['source']) => ({
    threads,
    source,
    availableParallelism,
  });
  const chosen = positiveInteger(String(options.threads ?? ''));
  if (chosen) return resolved(Math.min(chosen, MAX_MANUAL_WHISPER_THREADS), 'options');

  const variable = env.WHISPER_THREADS?.trim() ?? '';
  const set = positiveInteger(variable);
  if (set) return resolved(Math.min(set, MAX_MANUAL_WHISPER_THREADS), 'env');

  const invalid = variable !== '' && variable.toLowerCase() !== 'auto';
  const automatic = clamp(
    Math.floor(availableParallelism * AUTO_THREAD_RATIO),
    DEFAULT_WHISPER_THREADS,
    MAX_AUTO_WHISPER_THREADS,
  );
  return automatic === DEFAULT_WHISPER_THREADS
    ? resolved(null, invalid ? 'invalid-env' : 'default')
    : resolved(automatic, invalid ? 'invalid-env-auto' : 'auto');
}

const positiveInteger = (text: string): number => (/^\d+$/.test(text) ? Number(text) : 0);
