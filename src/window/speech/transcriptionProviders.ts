/*
 * Looks up a speech provider's registry entry by its exact id; an id that is not listed gives
 * undefined.
 */
import type { TranscriptionProviderData } from '../../shared/config/modelRegistry/modelEntries.ts';
import { transcriptionProviders } from '../../shared/config/modelRegistry/transcriptionProviders.ts';

export const getTranscriptionProvider = (provider: string): TranscriptionProviderData | undefined =>
  transcriptionProviders.find(({ id }) => id === provider);
