import { API_ENDPOINTS, buildApiUrl, normalizeBaseUrl } from '../config/apiEndpoints.ts';
import {
  type FormSpeechProviderId,
  getTranscriptionProvider,
  type ProxiedProvider,
  transcriptionProviders,
} from '../config/modelRegistry/transcriptionProviders.ts';
import {
  buildAzureTranscriptionUrl,
  isAzureOpenAIEndpoint,
  isSecureHttpEndpoint,
} from '../config/urlUtils.ts';
import { isSelfHostedTranscription, resolveSelfHostedTranscriptionModel } from './selfHostedTranscription.ts';
import { isTinfoilInferenceUrl, TINFOIL_PROXY_REQUIRED_ERROR } from './transcriptionBaseUrl.ts';

type TextSetting =
  | 'transcriptionMode'
  | 'remoteTranscriptionUrl'
  | 'remoteTranscriptionModel'
  | 'cloudTranscriptionProvider'
  | 'cloudTranscriptionModel'
  | 'cloudTranscriptionBaseUrl'
  | 'cortiEnvironment'
  | 'cortiTenant'
  | 'preferredLanguage';

/** The settings of one job (dictation, upload or meeting) under the names of dictation's. */
export type TranscriptionRouteSettings = { readonly [Name in TextSetting]?: string | undefined } & {
  readonly useLocalWhisper?: boolean | undefined;
};

export interface TranscriptionRouteInput {
  settings?: TranscriptionRouteSettings | undefined;
  /** Whether the chosen provider has a key; left out by callers that cannot tell. */
  hasProviderKey?: boolean | undefined;
  /** Wins over the settings. For Azure the model is the deployment's name. */
  request?: { model?: string | null | undefined; effectiveLanguage?: string | null | undefined };
}

/** To a provider that hears live sound only. */
export interface LiveRoute {
  provider: string;
  model: string;
  language?: string | undefined;
  /** Words to favour. */
  keyterms?: readonly string[] | undefined;
}

export interface ErrorRoute {
  transport: 'error';
  message: string;
  code?: string;
  messageKey?: string;
  /** The way that is left for a recording, to whoever can play it into a live session. */
  live?: LiveRoute;
}

/** The service makes the request, in the provider's own way. */
export interface ProxiedRoute {
  transport: 'proxied';
  provider: ProxiedProvider;
  model: string | null;
  language?: string | undefined;
  sizeCapBytes: number;
  cortiEnvironment?: string;
  cortiTenant?: string;
}

/** A form is posted to an OpenAI-compatible endpoint. */
interface HttpBatchRoute {
  transport: 'http-batch';
  provider: 'self-hosted' | 'custom' | FormSpeechProviderId;
  endpoint: string;
  model: string | null;
  auth: { scheme: 'bearer' | 'azure-api-key' | 'none'; keyRef: 'custom' | FormSpeechProviderId | null };
  sizeCapBytes: number | null;
  language?: string | undefined;
}

export type CloudRoute = ProxiedRoute | HttpBatchRoute;
export type TranscriptionRoute = ErrorRoute | { transport: 'local' } | CloudRoute;

const PROVIDER_UPLOAD_LIMIT = 25 * 1024 * 1024;
export const XAI_STT_LANGUAGES: ReadonlySet<string> = new Set(
  'ar cs da de en es fa fil fr hi id it ja ko mk ms nl pl pt ro ru sv th tr vi'.split(' '),
);

const TRANSCRIPTION_PATH = '/audio/transcriptions';

/** A model left in the settings by another provider never reaches this one. */
export function resolveByokModel(provider: string, configured?: string | null): string {
  const model = configured?.trim() ?? '';
  if (provider === 'custom') return model || 'whisper-1';
  const { family, defaultModel, models } = getTranscriptionProvider(provider) ?? transcriptionProviders[0];
  return family.test(model) ? model : (defaultModel ?? models[0]?.id ?? model);
}

/** This model takes the dictionary and the language as lists, not as a prompt and a single field. */
export const takesTranscriptionLists = (model: string | null): boolean => model?.trim() === 'gpt-transcribe';

/** Of providers whose streaming model takes no finished recordings. */
export const getBatchTranscriptionModel = (provider: string): string | undefined =>
  getTranscriptionProvider(provider)?.batchModel;

export const providerUploadLimit = (provider: string): number =>
  getTranscriptionProvider(provider)?.uploadLimit ?? PROVIDER_UPLOAD_LIMIT;

export const cortiTarget = (environment?: string, tenant?: string) => ({
  environment: environment || 'us',
  tenant: tenant?.trim() || 'base',
});

const refusal = (message: string, more: Omit<ErrorRoute, 'transport' | 'message'> = {}): ErrorRoute => ({
  transport: 'error',
  message,
  ...more,
});

const ADDRESS_INVALID = {
  code: 'CUSTOM_ENDPOINT_INVALID',
  messageKey: 'hooks.audioRecording.errorDescriptions.customEndpointInvalid',
};

/** Azure needs the address as it was typed: normalising cuts off the path that pins a deployment. */
function batchEndpoint(typed: string, model: string | null): string {
  const azure = isAzureOpenAIEndpoint(typed) ? buildAzureTranscriptionUrl(typed, model ?? '') : null;
  return azure ?? buildApiUrl(typed, TRANSCRIPTION_PATH);
}

function selfHostedRoute(settings: TranscriptionRouteSettings, language?: string): TranscriptionRoute {
  const typed = settings.remoteTranscriptionUrl?.trim() ?? '';
  if (!isSecureHttpEndpoint(normalizeBaseUrl(typed))) {
    return refusal('Self-hosted transcription URL is invalid or unsupported', ADDRESS_INVALID);
  }
  const model = resolveSelfHostedTranscriptionModel(settings);
  return {
    transport: 'http-batch',
    provider: 'self-hosted',
    endpoint: batchEndpoint(typed, model),
    model,
    auth: { scheme: 'none', keyRef: null },
    sizeCapBytes: null,
    language,
  };
}

function customRoute(typed: string, model: string, language?: string): TranscriptionRoute {
  const base = normalizeBaseUrl(typed);
  // The setting's untouched default would take the custom key and the audio to a provider nobody chose.
  if (typed === API_ENDPOINTS.TRANSCRIPTION_BASE || !isSecureHttpEndpoint(base)) {
    return refusal('Custom transcription endpoint is invalid or unsupported', ADDRESS_INVALID);
  }
  if (isTinfoilInferenceUrl(base, transcriptionProviders)) return refusal(TINFOIL_PROXY_REQUIRED_ERROR);
  return {
    transport: 'http-batch',
    provider: 'custom',
    endpoint: batchEndpoint(typed, model),
    model,
    auth: { scheme: isAzureOpenAIEndpoint(base) ? 'azure-api-key' : 'bearer', keyRef: 'custom' },
    sizeCapBytes: PROVIDER_UPLOAD_LIMIT,
    language,
  };
}

function streamingOnlyRefusal(live: LiveRoute, hasKey?: boolean): ErrorRoute {
  return hasKey === false
    ? refusal(`No ${live.provider} API key configured. Add your key in Settings.`, {
        code: 'API_KEY_MISSING',
        messageKey: 'hooks.audioRecording.errorDescriptions.providerKeyMissing',
      })
    : refusal('This provider only supports live transcription. Choose another provider for file uploads.', {
        code: 'STREAMING_ONLY_PROVIDER',
        messageKey: 'hooks.audioRecording.errorDescriptions.streamingOnlyProvider',
        live,
      });
}

const FORM_ADDRESSES: Readonly<Record<FormSpeechProviderId, string>> = {
  openai: API_ENDPOINTS.TRANSCRIPTION_BASE,
  groq: API_ENDPOINTS.GROQ_BASE,
};

/** What a provider is told otherwise than most. */
function ownWayOf(provider: ProxiedProvider, settings: TranscriptionRouteSettings, language?: string) {
  switch (provider) {
    case 'tinfoil':
      return { model: null };
    case 'xai':
      return { language: XAI_STT_LANGUAGES.has(language ?? '') ? language : undefined };
    case 'corti': {
      const { environment, tenant } = cortiTarget(settings.cortiEnvironment, settings.cortiTenant);
      return { cortiEnvironment: environment, cortiTenant: tenant, language: language || 'en' };
    }
    default:
      return {};
  }
}

/** How a finished recording or a file becomes text. No caller puts another route in a refusal's place. */
export function resolveTranscriptionRoute({
  settings = {},
  hasProviderKey,
  request = {},
}: TranscriptionRouteInput): TranscriptionRoute {
  const spoken = request.effectiveLanguage ?? settings.preferredLanguage?.split('-')[0];
  const language = spoken && spoken !== 'auto' ? spoken : undefined;
  const provider = settings.cloudTranscriptionProvider || 'openai';
  if (isSelfHostedTranscription(settings)) return selfHostedRoute(settings, language);
  // Choosing a custom endpoint can leave the mode at self-hosted.
  if (settings.transcriptionMode === 'self-hosted' && provider !== 'custom') {
    return refusal('Self-hosted transcription URL is not configured', ADDRESS_INVALID);
  }
  if (settings.useLocalWhisper) return { transport: 'local' };
  const model = resolveByokModel(provider, request.model ?? settings.cloudTranscriptionModel);
  if (provider === 'custom')
    return customRoute(settings.cloudTranscriptionBaseUrl?.trim() ?? '', model, language);
  const chosen = getTranscriptionProvider(provider);
  if (!chosen) return refusal(`Unknown speech provider: ${provider}`);
  const { id, recordings } = chosen;
  const common = { model, language, sizeCapBytes: providerUploadLimit(id) };
  switch (recordings) {
    case null:
      return streamingOnlyRefusal({ provider, model, language }, hasProviderKey);
    case 'own way':
      return { transport: 'proxied', provider: id, ...common, ...ownWayOf(id, settings, language) };
    case 'form': {
      const endpoint = buildApiUrl(FORM_ADDRESSES[id], TRANSCRIPTION_PATH);
      const auth = { scheme: 'bearer', keyRef: id } as const;
      return { transport: 'http-batch', provider: id, endpoint, auth, ...common };
    }
  }
}
