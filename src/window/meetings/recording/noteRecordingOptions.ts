/*
 * Derives from the settings how a meeting is transcribed and by whom, and puts a recording's
 * problems into words for the user. The options go to the service at each start, while
 * `hearerOfMeetings` serves to notice that a running recording must move to another hearer.
 */
import type {
  MeetingLinesMissing,
  MeetingTranscriptionOptions,
} from '../../../shared/bridge/meetingRecords.ts';
import type { LocalTranscriptionProvider } from '../../../shared/bridge/speechSettings.ts';
import { hearsMeetingsLive } from '../../../shared/config/modelRegistry/transcriptionProviders.ts';
import { isRecordingProblem } from '../../../shared/meetings/recordingProblem.ts';
import { cloudFileRequestOf } from '../../../shared/speech/cloudFileRequest.ts';
import type { Translate } from '../../../shared/translate.ts';
import { sayFailure } from '../../sayFailure.ts';
import { getSettings, i18n, jobRoute, type SettingsFields } from '../../settings/index.ts';
import { explained } from '../../speech/speechFailures.ts';
import { transcriptionConfigOf } from '../../speech/transcribeAudioFile.ts';

/** What transcribes a recording that starts now. There is always something: its sound is kept whatever comes of it. */
export function resolveNoteRecordingOptions(
  settings: SettingsFields = getSettings(),
): MeetingTranscriptionOptions {
  const { mode, provider, model } = jobRoute(settings, 'liveMeeting');
  const config = transcriptionConfigOf(settings, 'liveMeeting');
  // An empty language becomes `undefined`, so that no language is set at all.
  const language = config.language || undefined;
  if (mode === 'local')
    return {
      provider: 'local',
      localProvider: provider as LocalTranscriptionProvider,
      localModel: model,
      language,
    };
  // A server of the user's own gets the sound in pieces whatever the provider is; a cloud provider
  // does only if it cannot hear meetings live.
  if (mode === 'self-hosted' || !hearsMeetingsLive(provider))
    return { provider: 'in-pieces', recordings: cloudFileRequestOf(config), language };
  const corti = {
    environment: settings.cortiEnvironment,
    tenant: settings.cortiTenant,
    keyterms: settings.customDictionary.filter(Boolean),
  };
  // For `corti` this gives `corti-realtime` plus its three extra fields. For others the spread of
  // `false` adds nothing.
  return {
    provider: `${provider}-realtime`,
    model,
    mode: 'byok',
    language,
    ...(provider === 'corti' && corti),
  };
}

/** Who gets the sound of a meeting. */
export function hearerOfMeetings(settings: SettingsFields): string {
  // Yields, for example, `local whisper`. Model and language are left out, so changing only these
  // does not make a running recording start anew.
  const { mode, provider } = jobRoute(settings, 'liveMeeting');
  return `${mode} ${provider}`;
}

/** The recording's `error` in words for the user. */
export const describeMeetingError = (error: string): string =>
  isRecordingProblem(error) ? i18n.t(`notes.meeting.${error}`) : error;

/**
 * `satisfies` makes the type check fail when a reason has no entry here.
 */
const MISSING_LINES = {
  'no-connection': 'notes.meeting.linesMissing.noConnection',
  'no-model': 'notes.meeting.linesMissing.noModel',
  failing: 'notes.meeting.linesMissing.failing',
} as const satisfies Record<MeetingLinesMissing['reason'], string>;

/** Why nothing is written down, and what whoever should write it has said. */
export function describeMissingLines(missing: MeetingLinesMissing, t: Translate) {
  const texts = MISSING_LINES[missing.reason];
  // Only `failing` carries a cause worth explaining; for the other reasons this is `false` and
  // `reason` becomes null.
  const reason = missing.reason === 'failing' && explained({ ...missing, message: missing.error });
  return {
    title: t(`${texts}.title`),
    description: t(`${texts}.description`),
    reason: reason ? sayFailure(reason, t) : null,
  };
}
