import type { DictationRealtimeSessionOptions } from '../bridge/speechSettings.ts';
import {
  getTranscriptionProvider,
  type LiveSpeechProviderId,
} from '../config/modelRegistry/transcriptionProviders.ts';

/** They hear dictations over the same channels. */
type SharedChannels = 'openai' | 'tinfoil';
export type StreamingProviderName =
  `${SharedChannels}-realtime` | Exclude<LiveSpeechProviderId, SharedChannels>;

/** OpenAI's other speech model takes finished recordings only. */
export const LIVE_TRANSCRIBE_MODEL = 'gpt-live-transcribe';
/** Gemini's other speech model takes finished recordings only. */
export const GEMINI_LIVE_MODEL = 'gemini-3.5-transcribe-live';

interface StreamingSettings {
  readonly cloudTranscriptionProvider: string;
  readonly cloudTranscriptionModel: string;
}

/** Who would hear a stream; whether there is one is not decided here. */
export function resolveStreamingProviderName({
  cloudTranscriptionProvider: provider,
}: Pick<StreamingSettings, 'cloudTranscriptionProvider'>): StreamingProviderName {
  const chosen = getTranscriptionProvider(provider);
  const id = chosen?.live ? chosen.id : 'openai';
  return id === 'openai' || id === 'tinfoil' ? `${id}-realtime` : id;
}

/** The same for a warm-up and for the start that follows it. */
export const buildStreamingSessionOptions = ({
  providerName,
  settings,
  language,
  keyterms,
  voiceAgentRequested = false,
}: {
  providerName: StreamingProviderName;
  settings: StreamingSettings & { readonly cortiEnvironment: string; readonly cortiTenant: string };
  language?: string | null;
  keyterms?: readonly string[];
  voiceAgentRequested?: boolean;
}): DictationRealtimeSessionOptions => ({
  provider: providerName,
  sampleRate: 16_000,
  ...(language && language !== 'auto' && { language }),
  ...(keyterms && { keyterms: [...keyterms] }),
  model: settings.cloudTranscriptionModel,
  mode: 'byok',
  environment: settings.cortiEnvironment,
  tenant: settings.cortiTenant,
  ...(providerName === 'tinfoil-realtime' && !voiceAgentRequested && { preview: true }),
});
