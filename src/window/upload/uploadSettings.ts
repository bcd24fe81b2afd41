// What the speech settings mean for a file.
import type { UploadTranscriptionConfig } from '../../shared/bridge/audioFiles.ts';
import { parakeetModels, whisperModels } from '../../shared/config/modelRegistry/speechModels.ts';
import { getTranscriptionProvider } from '../../shared/config/modelRegistry/transcriptionProviders.ts';
import { cloudProviderOf, isSelfHosted } from '../../shared/speech/fileProvider.ts';
import { getBatchTranscriptionModel, providerUploadLimit } from '../../shared/speech/transcriptionRoute.ts';
import type { Translate } from '../../shared/translate.ts';
import type { SettingsState } from '../settings/index.ts';
import { endpointHost } from '../settings/jobs/jobLanes.ts';
import { engineLabel } from '../settings/jobs/postMeetingEngines.ts';
import { transcriptionConfigOf } from '../speech/transcribeAudioFile.ts';

const MEBIBYTE = 1 << 20;

export const selectUploadConfig = (settings: SettingsState): UploadTranscriptionConfig =>
  transcriptionConfigOf(settings, 'upload');

export function isTooLarge(config: UploadTranscriptionConfig, sizeBytes: number): boolean {
  const provider = cloudProviderOf(config);
  return provider !== null && provider !== 'custom' && sizeBytes > providerUploadLimit(provider);
}

export const sizeLimitInMebibytes = (config: UploadTranscriptionConfig): number =>
  Math.floor(providerUploadLimit(config.cloudTranscriptionProvider) / MEBIBYTE);

const joined = (...parts: Array<string | undefined>) => parts.filter(Boolean).join(' · ');

function localModelLabel(
  config: UploadTranscriptionConfig,
  t: Translate,
  stoodIn: readonly string[],
): string {
  const { localEngineId, localTranscriptionProvider: family, parakeetModel } = config;
  if (localEngineId) return engineLabel(localEngineId);
  if (family === 'nvidia') return parakeetModels[parakeetModel]?.name ?? parakeetModel;
  if (family === 'cohere') return joined('Cohere', config.cohereModel || 'default');
  const model = config.whisperModel || 'base';
  return stoodIn.includes(model)
    ? t('settingsView.models.smallRecogniser')
    : `Whisper ${whisperModels[model]?.name ?? model}`;
}

/** Who hears a file that leaves this computer, as the settings call it: a server of the user's own by its address. */
export function providerNameOf(config: UploadTranscriptionConfig): string {
  const id = cloudProviderOf(config);
  const host = id ? id === 'custom' && config.cloudTranscriptionBaseUrl : config.remoteTranscriptionUrl;
  return (host && endpointHost(host)) || (getTranscriptionProvider(id ?? '')?.name ?? id ?? '');
}

/** `stoodIn` are the Whisper models in whose place the small recogniser answers. */
export function getActiveModelLabel(
  config: UploadTranscriptionConfig,
  t: Translate,
  stoodIn: readonly string[] = [],
): string {
  if (config.useLocalWhisper) return localModelLabel(config, t, stoodIn);
  const name = providerNameOf(config);
  if (isSelfHosted(config)) return joined(name, config.remoteTranscriptionModel);
  const provider = config.cloudTranscriptionProvider;
  const modelId = getBatchTranscriptionModel(provider) ?? config.cloudTranscriptionModel;
  const model = getTranscriptionProvider(provider)?.models.find(({ id }) => id === modelId);
  return joined(name, model?.name ?? modelId);
}
