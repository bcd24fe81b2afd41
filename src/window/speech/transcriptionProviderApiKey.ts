import { keyFieldOf, type SecretStoreKey } from '../../shared/config/secretSlots.ts';

/** The setting with a speech provider's key. Corti's speech service takes client credentials instead. */
export function transcriptionKeyFieldOf(provider: string): SecretStoreKey | undefined {
  if (provider === 'custom') return 'customTranscriptionApiKey';
  return provider === 'corti' ? undefined : keyFieldOf(provider);
}

/** The placeholder of a speech provider's saved key; empty when none is saved. */
export function transcriptionProviderApiKey(
  provider: string,
  settings: Readonly<Partial<Record<SecretStoreKey, string>>>,
): string {
  const field = transcriptionKeyFieldOf(provider);
  return (field && settings[field]) || '';
}
