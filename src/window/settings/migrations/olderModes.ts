/** Text as stored; null where nothing is. */
type Stored = string | null;

export const isLocalFamily = (provider: Stored): boolean =>
  ['qwen', 'mistral', 'llama', 'openai-oss', 'gemma', 'liquidai'].includes(provider ?? '');
export const isRetiredProvider = (provider: Stored): boolean =>
  ['bedrock', 'azure', 'vertex'].includes(provider ?? '');

/** What older versions said with a switch, a way to pay and a provider, as one mode. */
export function deriveLegacyTranscriptionMode(
  useLocal: boolean,
  cloudMode: Stored,
  provider: Stored,
): string {
  if (useLocal || cloudMode !== 'byok') return 'local';
  return provider === 'custom' ? 'self-hosted' : 'providers';
}

export function deriveLegacyReasoningMode(cloudMode: Stored, provider: Stored): string {
  if (cloudMode !== 'byok' || isLocalFamily(provider)) return 'local';
  if (isRetiredProvider(provider)) return 'enterprise';
  return provider === 'custom' ? 'self-hosted' : 'providers';
}
