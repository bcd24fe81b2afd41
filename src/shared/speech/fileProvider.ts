import type { UploadTranscriptionConfig } from '../bridge/audioFiles.ts';
import { getTranscriptionProvider } from '../config/modelRegistry/transcriptionProviders.ts';

export const isSelfHosted = (config: UploadTranscriptionConfig): boolean =>
  !config.useLocalWhisper && config.transcriptionMode === 'self-hosted';

/** Null when the file stays on this computer or goes to the user's own server. */
export const cloudProviderOf = (config: UploadTranscriptionConfig): string | null =>
  config.useLocalWhisper || isSelfHosted(config) ? null : config.cloudTranscriptionProvider;

/** What tells a file's speakers apart. Nothing does where the provider gives no times for a local model to go by. */
export const speakersToldBy = (config: UploadTranscriptionConfig): 'provider' | 'local model' | null => {
  const provider = cloudProviderOf(config);
  const chosen = provider === null ? undefined : getTranscriptionProvider(provider);
  return chosen ? chosen.speakers : 'local model';
};
