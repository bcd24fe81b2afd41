import { cloudProviders } from './cloudProviders.ts';
import { localProviders } from './localProviders.ts';
import { diarizationModels, parakeetModels, whisperModels } from './speechModels.ts';
import { transcriptionProviders } from './transcriptionProviders.ts';

/**
 * Every model the application can download or call. Order is data: pickers show it, and every "first" rule picks by it.
 */
export const modelRegistryData = {
  parakeetModels,
  diarizationModels,
  whisperModels,
  transcriptionProviders,
  cloudProviders,
  localProviders,
};
