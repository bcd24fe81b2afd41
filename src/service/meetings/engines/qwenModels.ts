/*
 * Lists the Qwen models and judges from file names in the cache folder whether one is ready for
 * use. A model needs its own repository and the aligner's, because both take part in giving timed
 * words.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';

export interface QwenModel {
  /** As its helper program calls it. */
  helperModel: string;
  label: string;
  repository: string;
  downloadBytes: number;
}

/**
 * The keys are the model part of an engine id, while helperModel goes to the helper's command
 * line.
 */
export const QWEN_MODELS: ReadonlyMap<string, QwenModel> = new Map([
  [
    'qwen3-asr-1.7b',
    {
      helperModel: '1.7b',
      label: 'Qwen3-ASR 1.7B',
      repository: 'Qwen3-ASR-1.7B-MLX-8bit',
      downloadBytes: 3_450_000_000,
    },
  ],
  [
    'qwen3-asr-0.6b',
    {
      helperModel: '0.6b',
      label: 'Qwen3-ASR 0.6B',
      repository: 'Qwen3-ASR-0.6B-MLX-8bit',
      downloadBytes: 1_990_000_000,
    },
  ],
]);

/** Times the words of both. */
export const QWEN_ALIGNER_REPO = 'Qwen3-ForcedAligner-0.6B-4bit';

/**
 * A folder that is absent or can't be read counts as empty, so the checks answer false instead of
 * throwing.
 */
const namesIn = (folder: string): string[] => attempt(() => readdirSync(folder), []);

/** The helper keeps each repository under the account that publishes it, which only the helper knows. */
function isCached(cacheDir: string, repository: string): boolean {
  const models = join(cacheDir, 'qwen3-speech', 'models');
  return namesIn(models).some((account) => {
    const files = namesIn(join(models, account, repository));
    // Weights may be split over several files under varying names, so one with the right ending is
    // enough.
    return files.includes('vocab.json') && files.some((file) => file.endsWith('.safetensors'));
  });
}

/**
 * False also for an unknown model or when there is no cache folder.
 */
export function isQwenModelDownloaded(model: string, cacheDir: string | null): boolean {
  const row = QWEN_MODELS.get(model);
  return !!row && !!cacheDir && isCached(cacheDir, row.repository) && isCached(cacheDir, QWEN_ALIGNER_REPO);
}
