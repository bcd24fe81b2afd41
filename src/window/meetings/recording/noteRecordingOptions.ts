import type { MeetingTranscriptionOptions } from '../../../shared/bridge/meetingRecords.ts';
import { getBaseLanguageCode } from '../../../shared/config/languageRegistry.ts';
import { resolveMeetingTranscriptionOptions } from '../../../shared/meetings/meetingTranscriptionRouting.ts';
import { getSettings, i18n, selectResolvedMeetingTranscription } from '../../settings/index.ts';
import { getMeetingStreamingTranscriptionProviders } from '../../speech/transcriptionProviders.ts';

const MEETING_ERROR_KEYS = new Map([
  ['unsupportedSelfHosted', 'notes.meeting.unsupportedSelfHosted'],
  ['unsupportedProvider', 'notes.meeting.unsupportedProvider'],
  ['noProviderSelected', 'notes.meeting.noProviderSelected'],
]);

/** What transcribes a recording that starts now. */
export function resolveNoteRecordingOptions(): MeetingTranscriptionOptions {
  const settings = getSettings();
  const speech = selectResolvedMeetingTranscription(settings);
  return resolveMeetingTranscriptionOptions({
    ...speech,
    language: getBaseLanguageCode(settings.preferredLanguage) ?? undefined,
    localProvider: speech.localTranscriptionProvider,
    selectedProvider: speech.cloudTranscriptionProvider,
    selectedModel: speech.cloudTranscriptionModel,
    byokProviders: getMeetingStreamingTranscriptionProviders(),
    cortiEnvironment: settings.cortiEnvironment,
    cortiTenant: settings.cortiTenant,
    keyterms: settings.customDictionary.filter(Boolean),
  });
}

/** The recording's `error` in words for the user. */
export function describeMeetingError(error: string): string {
  const [code = '', ...rest] = error.split(':');
  const key = MEETING_ERROR_KEYS.get(code);
  return key ? i18n.t(key, { provider: rest.join(':') }) : error;
}
