/*
 * Turns a choice of speech engine or model into the stored entries of one job. Each function looks
 * up the job's row in the table and writes under the names found there, so the three jobs share
 * one path and differ only in their keys. Keeping a local model leaves the mode alone; the two
 * setters that also switch the job to local record the choice first and go through the mode setter
 * after it.
 */
import type { LocalTranscriptionProvider } from '../../../shared/bridge/speechSettings.ts';
import type { InferenceMode } from '../../../shared/config/inferenceScopes.ts';
import type { SpeechModelJob } from '../index.ts';
import type { LocalModelOption } from '../models/modelCatalogs.ts';
import { settings } from '../settings.ts';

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

/** The mode and the older flag change together, or they would disagree. */
export function setJobSpeechMode(job: SpeechModelJob, mode: InferenceMode): void {
  const fields = SPEECH_JOB_FIELDS[job];
  // Only 'local' turns the flag on; any other mode turns it off. The cloud mode becomes 'byok' in
  // either case.
  settings.keep({ [fields.mode]: mode, [fields.useLocal]: mode === 'local', [fields.cloudMode]: 'byok' });
}

/** What the job uses wherever it runs on this computer. */
export function keepLocalSpeechModel(
  job: SpeechModelJob,
  family: LocalTranscriptionProvider,
  model: string,
): void {
  const fields = SPEECH_JOB_FIELDS[job];
  // A family's name is also a key of the row: 'nvidia' for liveMeeting writes meetingParakeetModel
  // and leaves the other two models as they were. An upload can also name an engine, so that id is
  // emptied here; for other jobs the spread of false adds nothing.
  settings.keep({
    ...(job === 'upload' && { uploadLocalEngineId: '' }),
    [fields.localProvider]: family,
    [fields[family]]: model,
  });
}

export function setJobLocalSpeechModel(...choice: Parameters<typeof keepLocalSpeechModel>): void {
  keepLocalSpeechModel(...choice);
  setJobSpeechMode(choice[0], 'local');
}

/**
 * The upload's family and model entries stay as they were beside the engine's id.
 */
export function setUploadEngine(engineId: string): void {
  settings.keep({ uploadLocalEngineId: engineId });
  setJobSpeechMode('upload', 'local');
}

export function speechFamilyOf({
  maker,
  backend,
}: Pick<LocalModelOption, 'maker' | 'backend'>): LocalTranscriptionProvider {
  // The maker is asked first, so a cohere model is 'cohere' on whatever backend; a backend other
  // than parakeet counts as whisper.
  if (maker === 'cohere') return 'cohere';
  return backend === 'parakeet' ? 'nvidia' : 'whisper';
}
