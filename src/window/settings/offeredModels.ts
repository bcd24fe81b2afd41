import { cloudProviders } from '../../shared/config/modelRegistry/cloudProviders.ts';
import type { TranscriptionProviderData } from '../../shared/config/modelRegistry/modelEntries.ts';
import { pickDefaultModelId } from '../../shared/config/modelRegistry/providerDefaultModel.ts';
import { transcriptionProviders } from '../../shared/config/modelRegistry/transcriptionProviders.ts';
import { takesAnyModel } from '../../shared/reasoning/chatRouting.ts';

/** What speech recognition is wanted for, each with a choice of its own. */
export const SPEECH_JOBS = {
  dictation: { provider: 'cloudTranscriptionProvider', model: 'cloudTranscriptionModel' },
  meeting: { provider: 'meetingCloudTranscriptionProvider', model: 'meetingCloudTranscriptionModel' },
  upload: { provider: 'uploadCloudTranscriptionProvider', model: 'uploadCloudTranscriptionModel' },
} as const;
export type SpeechJob = keyof typeof SPEECH_JOBS;

type SpeechModels = TranscriptionProviderData['models'];

/** Without those that only hear speech while it is spoken, unless the one row stands for both kinds. */
function modelsForFiles(models: SpeechModels): SpeechModels {
  const whole = models.filter(({ streaming }) => !streaming);
  return whole.length > 0 ? whole : models;
}

const FITTING: Record<SpeechJob, (provider: TranscriptionProviderData) => SpeechModels> = {
  dictation: ({ models }) => models,
  meeting: ({ live, models }) =>
    live === 'dictations and meetings' ? models.filter(({ streaming }) => streaming) : modelsForFiles(models),
  upload: ({ recordings, models }) => (recordings ? modelsForFiles(models) : []),
};

/** Who can do the job, each with just the models for it. */
export const transcriptionProvidersFor = (job: SpeechJob): TranscriptionProviderData[] =>
  transcriptionProviders
    .map((provider) => ({ ...provider, models: FITTING[job](provider) }))
    .filter(({ models }) => models.length > 0);

const transcriptionModels = (provider: string, job: SpeechJob) =>
  transcriptionProvidersFor(job).find(({ id }) => id === provider)?.models ?? [];

export const defaultTranscriptionModel = (provider: string, job: SpeechJob): string =>
  transcriptionModels(provider, job)[0]?.id ?? 'whisper-1';

export const offersTranscriptionModel = (provider: string, job: SpeechJob, model: string): boolean =>
  provider === 'custom' ? model !== '' : transcriptionModels(provider, job).some(({ id }) => id === model);

export function offersLanguageModel(provider: string, model: string): boolean {
  if (takesAnyModel(provider)) return model !== '';
  return cloudProviders.some(
    ({ id, models }) => id === provider && models.some((known) => known.id === model),
  );
}

/** Undefined for a provider that is not in the catalogue, such as a custom one. */
export function defaultLanguageModel(provider: string): string | undefined {
  const known = cloudProviders.find(({ id }) => id === provider);
  return pickDefaultModelId(known) || undefined;
}
