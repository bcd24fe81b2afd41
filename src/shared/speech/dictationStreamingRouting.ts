import type { DictationRealtimeSessionOptions } from '../bridge/speechSettings.ts';

export type StreamingProviderName = Extract<
  DictationRealtimeSessionOptions['provider'],
  'openai-realtime' | 'tinfoil-realtime' | 'deepgram' | 'assemblyai' | 'gemini' | 'corti'
>;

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
  cloudTranscriptionModel: model,
}: StreamingSettings): StreamingProviderName {
  if (provider === 'tinfoil') return 'tinfoil-realtime';
  if (provider === 'gemini' && model === GEMINI_LIVE_MODEL) return provider;
  // Before the model is looked at: one of OpenAI's may be left in the settings.
  if (provider === 'corti' || provider === 'deepgram' || provider === 'assemblyai') return provider;
  return 'openai-realtime';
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
