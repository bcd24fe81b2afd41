import type { TranscriptionProviderData } from '../../shared/config/modelRegistry/modelEntries.ts';
import { transcriptionProviders } from '../../shared/config/modelRegistry/transcriptionProviders.ts';
import { filterMeetingStreamingProviders } from '../../shared/meetings/meetingTranscriptionRouting.ts';

export const getTranscriptionProvider = (provider: string): TranscriptionProviderData | undefined =>
  transcriptionProviders.find(({ id }) => id === provider);

/** Providers that hear speech while it is spoken, each with just the models that do. */
export const getStreamingTranscriptionProviders = (): TranscriptionProviderData[] =>
  transcriptionProviders
    .map((provider) => ({ ...provider, models: provider.models.filter(({ streaming }) => streaming) }))
    .filter(({ models }) => models.length > 0);

export const getMeetingStreamingTranscriptionProviders = (): TranscriptionProviderData[] =>
  filterMeetingStreamingProviders(getStreamingTranscriptionProviders());
