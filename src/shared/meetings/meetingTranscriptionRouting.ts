import type { MeetingTranscriptionOptions } from '../bridge/meetingRecords.ts';
import type { LocalTranscriptionProvider } from '../bridge/speechSettings.ts';

/** The providers that can transcribe a meeting while it runs. The service names each with "-realtime" after it. */
export const MEETING_STREAMING_PROVIDER_IDS = [
  'openai',
  'assemblyai',
  'deepgram',
  'corti',
  'tinfoil',
] as const;

export interface MeetingSpeechChoice {
  transcriptionMode: string;
  language?: string;
  localProvider?: LocalTranscriptionProvider;
  whisperModel?: string;
  parakeetModel?: string;
  cohereModel?: string;
  selectedProvider?: string;
  selectedModel?: string;
  byokProviders: ReadonlyArray<{ id: string; models: ReadonlyArray<{ id: string; default?: boolean }> }>;
  cortiEnvironment?: string;
  cortiTenant?: string;
  keyterms?: string[];
}

const meetingIdOf = (id: string | undefined) => MEETING_STREAMING_PROVIDER_IDS.find((known) => known === id);

export const filterMeetingStreamingProviders = <Provider extends { id: string }>(
  providers: readonly Provider[],
): Provider[] => providers.filter(({ id }) => meetingIdOf(id));

function localModelOf({
  localProvider,
  whisperModel,
  parakeetModel,
  cohereModel,
}: MeetingSpeechChoice): string {
  if (localProvider === 'nvidia') return parakeetModel || 'parakeet-tdt-0.6b-v3';
  if (localProvider === 'cohere') return cohereModel || 'cohere-transcribe-03-2026';
  return whisperModel || 'base';
}

function providerOptionsOf(choice: MeetingSpeechChoice): MeetingTranscriptionOptions {
  const { selectedProvider, selectedModel, language } = choice;
  const id = meetingIdOf(selectedProvider);
  const models = choice.byokProviders.find((provider) => provider.id === id)?.models;
  if (!id || !models)
    throw new Error(selectedProvider ? `unsupportedProvider:${selectedProvider}` : 'noProviderSelected');
  const model =
    models.find((row) => row.id === selectedModel) ?? models.find((row) => row.default) ?? models[0];
  const corti = {
    environment: choice.cortiEnvironment,
    tenant: choice.cortiTenant,
    keyterms: choice.keyterms,
  };
  return {
    provider: `${id}-realtime`,
    model: model?.id,
    mode: 'byok',
    language,
    ...(id === 'corti' && corti),
  };
}

/** Fails for a choice that no meeting can use, with a code that `describeMeetingError` puts into words. */
export function resolveMeetingTranscriptionOptions(choice: MeetingSpeechChoice): MeetingTranscriptionOptions {
  const { transcriptionMode, localProvider, language } = choice;
  if (transcriptionMode === 'local')
    return { provider: 'local', localProvider, localModel: localModelOf(choice), language };
  if (transcriptionMode === 'providers') return providerOptionsOf(choice);
  if (transcriptionMode === 'self-hosted') throw new Error('unsupportedSelfHosted');
  throw new Error(`Unsupported Note Recording transcription mode: ${transcriptionMode}`);
}
