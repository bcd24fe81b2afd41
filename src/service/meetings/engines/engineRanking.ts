import { FLUID_ENGINE_ID } from '../../../shared/meetings/engineIds.ts';
import { QWEN_MODELS } from './qwenModels.ts';

/** The best first, for hours of talk on a processor. */
export const ENGINE_RANKING: readonly string[] = [
  ...[...QWEN_MODELS.keys()].map((model) => `qwen:${model}`),
  'nvidia:parakeet-tdt-0.6b-v3',
  FLUID_ENGINE_ID,
  'nvidia:parakeet-unified-en-0.6b',
  'nvidia:selvara-v0.1.0',
  'whisper:turbo',
  'whisper:large',
  'whisper:medium',
  'nvidia:nemotron-3.5-asr-streaming-0.6b',
  'nvidia:nemotron-speech-streaming-en-0.6b',
  'whisper:small',
  'whisper:base',
  'whisper:tiny',
];

/** Whether a pass with this model may write over what another has written. Never over a provider's words. */
export function mayReplaceWordsOf(writer: string | undefined, model: string): boolean {
  const rank = ENGINE_RANKING.indexOf(model);
  return rank >= 0 && rank <= ENGINE_RANKING.indexOf(writer ?? '');
}
