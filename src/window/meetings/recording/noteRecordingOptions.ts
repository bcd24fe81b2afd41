import type {
  MeetingLinesMissing,
  MeetingTranscriptionOptions,
} from '../../../shared/bridge/meetingRecords.ts';
import { getBaseLanguageCode } from '../../../shared/config/languageRegistry.ts';
import { resolveMeetingTranscriptionOptions } from '../../../shared/meetings/meetingTranscriptionRouting.ts';
import { isRecordingProblem } from '../../../shared/meetings/recordingProblem.ts';
import { getSettings, i18n, selectResolvedMeetingTranscription } from '../../settings/index.ts';
import { getMeetingStreamingTranscriptionProviders } from '../../speech/transcriptionProviders.ts';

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
  return isRecordingProblem(code) ? i18n.t(`notes.meeting.${code}`, { provider: rest.join(':') }) : error;
}

/** A title and a description for each reason why nothing is written down. */
export const MISSING_LINES = {
  'no-connection': 'notes.meeting.linesMissing.noConnection',
  'no-model': 'notes.meeting.linesMissing.noModel',
  failing: 'notes.meeting.linesMissing.failing',
} as const satisfies Record<MeetingLinesMissing['reason'], string>;
