import type { LocalTranscriptionProvider } from '../../shared/bridge/speechSettings.ts';
import type { InferenceMode, InferenceScope } from '../../shared/config/inferenceScopes.ts';
import { transcriptionProviders } from '../../shared/config/modelRegistry/transcriptionProviders.ts';
import { keyFieldOf } from '../../shared/config/secretSlots.ts';
import { DEFAULT_SHERPA_MODEL } from '../../shared/speech/parakeetModelInfo.ts';
import {
  selectResolvedLLMConfig,
  selectResolvedMeetingTranscription,
  selectResolvedUploadTranscription,
} from './resolvedConfig.ts';
import type { SettingsFields } from './settingsState.ts';

/** Where a job runs, and with what. */
export interface Route {
  mode: InferenceMode;
  /** Of a model on this computer the family. Empty for a server of the user's own. */
  provider: string;
  model: string;
  /** Of a server or a custom provider. */
  address: string;
}

export interface JobRoute extends Route {
  /** Why nothing can run there. Whether a local model is on the disk only the service knows. */
  lacks: 'model' | 'address' | 'key' | null;
}

export type SpeechModelJob = 'dictation' | 'liveMeeting' | 'upload';

/** What one speech job would use in each place, under the names of dictation's settings. */
export type SpeechChoices = Pick<
  SettingsFields,
  | 'transcriptionMode'
  | 'localTranscriptionProvider'
  | 'whisperModel'
  | 'parakeetModel'
  | 'cohereModel'
  | 'cloudTranscriptionProvider'
  | 'cloudTranscriptionModel'
  | 'cloudTranscriptionBaseUrl'
  | 'remoteTranscriptionUrl'
  | 'remoteTranscriptionModel'
> & {
  /** An engine that only takes whole files. */
  localEngineId?: string;
};

/** Each family of local models has a choice of its own, and a model for whoever has made none. */
const LOCAL_MODELS = {
  whisper: ['whisperModel', 'base'],
  nvidia: ['parakeetModel', DEFAULT_SHERPA_MODEL],
  cohere: ['cohereModel', 'cohere-transcribe-03-2026'],
} as const satisfies Record<LocalTranscriptionProvider, [keyof SpeechChoices, string]>;

export function speechChoicesOf(settings: SettingsFields, job: SpeechModelJob): SpeechChoices {
  if (job === 'dictation') return settings;
  return job === 'upload'
    ? selectResolvedUploadTranscription(settings)
    : selectResolvedMeetingTranscription(settings);
}

/** An engine's id is its provider, a colon and its model. */
export function splitEngineId(id: string): { provider: string; model: string } {
  const colon = id.indexOf(':');
  return { provider: id.slice(0, Math.max(colon, 0)), model: id.slice(colon + 1) };
}

const firstModelOf = (provider: string) =>
  transcriptionProviders.find(({ id }) => id === provider)?.models[0]?.id ?? '';

/** Which of its choices a speech job goes by. */
export function speechRoute(choices: SpeechChoices): Route {
  const { transcriptionMode: mode, localTranscriptionProvider: family, localEngineId } = choices;
  if (mode === 'local') {
    const [chosen, usual] = LOCAL_MODELS[family];
    const engine = localEngineId && splitEngineId(localEngineId);
    return { mode, ...(engine || { provider: family, model: choices[chosen] || usual }), address: '' };
  }
  const server = choices.remoteTranscriptionUrl.trim();
  const provider = choices.cloudTranscriptionProvider.trim() || 'openai';
  // A server that asks for a key is a custom provider, and the first run once left its mode at this one
  if (mode === 'self-hosted' && (server || provider !== 'custom'))
    return { mode, provider: '', model: choices.remoteTranscriptionModel.trim(), address: server };
  return {
    mode: 'providers',
    provider,
    model: choices.cloudTranscriptionModel.trim() || firstModelOf(provider),
    address: provider === 'custom' ? choices.cloudTranscriptionBaseUrl.trim() : '',
  };
}

function languageRoute(settings: SettingsFields, scope: InferenceScope): Route {
  const { mode, provider, model, cloudBaseUrl, remoteUrl } = selectResolvedLLMConfig(settings, scope);
  const addresses = { local: '', providers: provider === 'custom' && cloudBaseUrl, 'self-hosted': remoteUrl };
  return {
    mode,
    provider: provider.trim(),
    model: model.trim(),
    address: (addresses[mode] || '').trim(),
  };
}

/** A provider that takes no key counts as having one. */
export function providerHasKey(settings: SettingsFields, provider: string): boolean {
  const holds = (value: string) => value.trim() !== '';
  if (provider === 'corti' && holds(settings.cortiClientId) && holds(settings.cortiClientSecret)) return true;
  const field = keyFieldOf(provider);
  return !field || holds(settings[field]);
}

function lacksOf(settings: SettingsFields, { mode, provider, model, address }: Route): JobRoute['lacks'] {
  if (mode === 'self-hosted') return address ? null : 'address';
  if (!model || (mode === 'providers' && !provider)) return 'model';
  if (mode === 'local') return null;
  if (provider === 'custom') return address ? null : 'address';
  return providerHasKey(settings, provider) ? null : 'key';
}

/** Where a job runs, or why it can't. Who does the job asks here, and so does whoever speaks of it. */
export function jobRoute(settings: SettingsFields, job: SpeechModelJob | InferenceScope): JobRoute {
  const isSpeech = job === 'dictation' || job === 'liveMeeting' || job === 'upload';
  const route = isSpeech ? speechRoute(speechChoicesOf(settings, job)) : languageRoute(settings, job);
  return { ...route, lacks: lacksOf(settings, route) };
}
