import type { SecretStoreKey } from '../../shared/config/secretSlots.ts';

/** Corti's speech service takes client credentials instead. */
const KEY_FIELDS = new Map<string, SecretStoreKey>([
  ['openai', 'openaiApiKey'],
  ['groq', 'groqApiKey'],
  ['xai', 'xaiApiKey'],
  ['mistral', 'mistralApiKey'],
  ['gemini', 'geminiApiKey'],
  ['tinfoil', 'tinfoilApiKey'],
  ['deepgram', 'deepgramApiKey'],
  ['assemblyai', 'assemblyaiApiKey'],
  ['custom', 'customTranscriptionApiKey'],
]);

/** The placeholder of a speech provider's saved key; empty when none is saved. */
export function transcriptionProviderApiKey(
  provider: string,
  settings: Readonly<Partial<Record<SecretStoreKey, string>>>,
): string {
  const field = KEY_FIELDS.get(provider);
  return (field && settings[field]) || '';
}
