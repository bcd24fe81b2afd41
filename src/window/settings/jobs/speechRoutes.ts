import type { LocalTranscriptionProvider } from '../../../shared/bridge/speechSettings.ts';
import type { InferenceMode } from '../../../shared/config/inferenceScopes.ts';
import {
  type SettingsFields,
  selectResolvedMeetingTranscription,
  selectResolvedUploadTranscription,
} from '../index.ts';
import type { LocalModelOption } from '../models/modelCatalogs.ts';
import { settings } from '../settings.ts';
import type { SpeechModelJob } from './jobs.ts';

/** Where one speech job runs, with all that it takes over from dictation filled in. */
export interface SpeechRoute {
  mode: InferenceMode;
  localProvider: LocalTranscriptionProvider | 'qwen';
  localModel: string;
  cloudProvider: string;
  cloudModel: string;
  cloudBaseUrl: string;
  serverUrl: string;
  serverModel: string;
}

/** The settings that hold each speech job's choice. */
export const SPEECH_JOB_FIELDS = {
  dictation: {
    context: 'dictation',
    mode: 'transcriptionMode',
    useLocal: 'useLocalWhisper',
    cloudMode: 'cloudTranscriptionMode',
    cloudBaseUrl: 'cloudTranscriptionBaseUrl',
    localProvider: 'localTranscriptionProvider',
    whisper: 'whisperModel',
    nvidia: 'parakeetModel',
    cohere: 'cohereModel',
  },
  liveMeeting: {
    context: 'meeting',
    mode: 'meetingTranscriptionMode',
    useLocal: 'meetingUseLocalWhisper',
    cloudMode: 'meetingCloudTranscriptionMode',
    cloudBaseUrl: 'meetingCloudTranscriptionBaseUrl',
    localProvider: 'meetingLocalTranscriptionProvider',
    whisper: 'meetingWhisperModel',
    nvidia: 'meetingParakeetModel',
    cohere: 'meetingCohereModel',
  },
  upload: {
    context: 'upload',
    mode: 'uploadTranscriptionMode',
    useLocal: 'uploadUseLocalWhisper',
    cloudMode: 'uploadCloudTranscriptionMode',
    cloudBaseUrl: 'uploadCloudTranscriptionBaseUrl',
    localProvider: 'uploadLocalTranscriptionProvider',
    whisper: 'uploadWhisperModel',
    nvidia: 'uploadParakeetModel',
    cohere: 'uploadCohereModel',
  },
} as const;

/** An engine's id is its provider, a colon and its model. */
export function splitEngineId(id: string): { provider: string; model: string } {
  const colon = id.indexOf(':');
  return { provider: id.slice(0, Math.max(colon, 0)), model: id.slice(colon + 1) };
}

function resolvedSpeech(state: SettingsFields, job: SpeechModelJob) {
  if (job === 'liveMeeting') return selectResolvedMeetingTranscription(state);
  if (job === 'dictation') return state;
  return {
    ...selectResolvedUploadTranscription(state),
    remoteTranscriptionUrl: state.remoteTranscriptionUrl,
  };
}

export function readJobSpeechRoute(state: SettingsFields, job: SpeechModelJob): SpeechRoute {
  const resolved = resolvedSpeech(state, job);
  const family = resolved.localTranscriptionProvider;
  const engineId = job === 'upload' ? state.uploadLocalEngineId : '';
  return {
    mode: resolved.transcriptionMode,
    localProvider: engineId ? 'qwen' : family,
    localModel: engineId ? splitEngineId(engineId).model : resolved[SPEECH_JOB_FIELDS.dictation[family]],
    cloudProvider: resolved.cloudTranscriptionProvider,
    cloudModel: resolved.cloudTranscriptionModel,
    cloudBaseUrl: resolved.cloudTranscriptionBaseUrl,
    serverUrl: resolved.remoteTranscriptionUrl,
    serverModel: state.remoteTranscriptionModel,
  };
}

/** The mode and the older flag change together, or they would disagree. A live meeting cannot use a server. */
export function setJobSpeechMode(job: SpeechModelJob, mode: InferenceMode): void {
  if (job === 'liveMeeting' && mode === 'self-hosted') return;
  const fields = SPEECH_JOB_FIELDS[job];
  settings.keep({ [fields.mode]: mode, [fields.useLocal]: mode === 'local', [fields.cloudMode]: 'byok' });
}

export function setJobLocalSpeechModel(
  job: SpeechModelJob,
  family: LocalTranscriptionProvider,
  model: string,
): void {
  const fields = SPEECH_JOB_FIELDS[job];
  settings.keep({
    ...(job === 'upload' && { uploadLocalEngineId: '' }),
    [fields.localProvider]: family,
    [fields[family]]: model,
  });
  setJobSpeechMode(job, 'local');
}

export function setUploadEngine(engineId: string): void {
  settings.keep({ uploadLocalEngineId: engineId });
  setJobSpeechMode('upload', 'local');
}

export function speechFamilyOf({
  maker,
  backend,
}: Pick<LocalModelOption, 'maker' | 'backend'>): LocalTranscriptionProvider {
  if (maker === 'cohere') return 'cohere';
  return backend === 'parakeet' ? 'nvidia' : 'whisper';
}
