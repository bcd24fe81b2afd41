import type { UploadTranscriptionConfig } from '../bridge/audioFiles.ts';
import type { CloudRecordingRequest } from '../bridge/cloudSpeech.ts';

/** The speech settings under the names that the cloud transcription of a file takes. */
export const cloudFileRequestOf = (settings: UploadTranscriptionConfig): CloudRecordingRequest => ({
  provider: settings.cloudTranscriptionProvider,
  baseUrl: settings.cloudTranscriptionBaseUrl,
  model: settings.cloudTranscriptionModel,
  language: settings.language,
  environment: settings.cortiEnvironment,
  tenant: settings.cortiTenant,
  transcriptionMode: settings.transcriptionMode,
  remoteTranscriptionUrl: settings.remoteTranscriptionUrl,
  remoteTranscriptionModel: settings.remoteTranscriptionModel,
});
