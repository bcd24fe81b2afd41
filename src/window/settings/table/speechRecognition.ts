import { API_ENDPOINTS } from '../../../shared/config/apiEndpoints.ts';
import { INFERENCE_MODES } from '../../../shared/config/inferenceScopes.ts';
import { LIVE_TRANSCRIBE_MODEL } from '../../../shared/speech/dictationStreamingRouting.ts';
import { choice, flag, type ReadEntry, text, textMap } from './setting.ts';

const LOCAL_TRANSCRIPTION_PROVIDERS = ['whisper', 'nvidia', 'cohere'] as const;
const REMOTE_TYPES = ['lan', 'openai-compatible'] as const;

const localEngine = choice(LOCAL_TRANSCRIPTION_PROVIDERS, 'Family of the local speech engine');
const likeDictation = (entry: ReadEntry) =>
  localEngine.read(entry('localTranscriptionProvider') ?? '') ?? 'whisper';
const isLocal = (modeKey: string) => (entry: ReadEntry) =>
  !['providers', 'self-hosted'].includes(entry(modeKey) ?? '');

export const dictationSpeech = {
  transcriptionMode: choice(INFERENCE_MODES, 'Where dictation is transcribed'),
  useLocalWhisper: flag(isLocal('transcriptionMode'), 'Dictation runs on a local engine'),
  localTranscriptionProvider: localEngine,
  whisperModel: text('base', 'Local whisper model'),
  parakeetModel: text('', 'Local model of the Parakeet family'),
  cohereModel: text('cohere-transcribe-03-2026', 'Local Cohere model'),
  allowOpenAIFallback: flag(false, 'A dictation that fails locally is tried again with the cloud provider'),
  allowLocalFallback: flag(false, 'A dictation that fails in the cloud is tried again locally'),
  fallbackWhisperModel: text('base', 'Local model of that second try'),
  preferredLanguage: text('auto', 'Spoken language, or "auto"'),
  chineseScriptPreference: choice(
    ['as-transcribed', 'simplified', 'traditional'],
    'Script of Chinese text when the language is "auto"',
  ),
  cloudTranscriptionProvider: text('openai', 'Cloud speech provider'),
  cloudTranscriptionModel: text(LIVE_TRANSCRIBE_MODEL, 'Cloud speech model'),
  cloudTranscriptionBaseUrl: text(API_ENDPOINTS.TRANSCRIPTION_BASE, 'Address of the custom provider'),
  cloudTranscriptionMode: text('byok', 'How the cloud is paid for; "byok" is the user\'s own key'),
  remoteTranscriptionType: choice(REMOTE_TYPES, 'Kind of the self-hosted speech server'),
  remoteTranscriptionUrl: text('', 'Address of the self-hosted speech server'),
  remoteTranscriptionModel: text('', 'Model name sent to the self-hosted speech server'),
  cortiEnvironment: text('us', 'Corti region'),
  cortiTenant: text('base', 'Corti tenant'),
  assemblyAiStreaming: flag(true, 'AssemblyAI hears dictation while it is spoken'),
  transcriptionModelByProvider: textMap('Model last used, by "job:provider"'),
};

/** An empty text follows the dictation setting of the same name. */
export const meetingSpeech = {
  meetingTranscriptionMode: choice(INFERENCE_MODES, 'Where live meetings are transcribed'),
  meetingUseLocalWhisper: flag(isLocal('meetingTranscriptionMode'), 'Meetings run on a local engine'),
  meetingWhisperModel: text('', 'Local whisper model of meetings'),
  meetingLocalTranscriptionProvider: { ...localEngine, fallback: likeDictation },
  meetingParakeetModel: text('', 'Local Parakeet model of meetings'),
  meetingCohereModel: text('', 'Local Cohere model of meetings'),
  meetingCloudTranscriptionProvider: text('', 'Cloud speech provider of meetings'),
  meetingCloudTranscriptionModel: text('', 'Cloud speech model of meetings'),
  meetingCloudTranscriptionBaseUrl: text('', 'Address of the custom provider for meetings'),
  meetingCloudTranscriptionMode: text('', 'How the cloud is paid for in meetings'),
  meetingRemoteTranscriptionType: choice(REMOTE_TYPES, 'Kind of the self-hosted server for meetings'),
  meetingRemoteTranscriptionUrl: text('', 'Address of the self-hosted server for meetings'),
};

/** An empty text follows the dictation setting of the same name. */
export const uploadSpeech = {
  uploadTranscriptionMode: choice(INFERENCE_MODES, 'Where uploaded files are transcribed'),
  uploadLocalEngineId: text('', 'Local engine of uploads'),
  uploadUseLocalWhisper: flag(isLocal('uploadTranscriptionMode'), 'Uploads run on a local engine'),
  uploadWhisperModel: text('', 'Local whisper model of uploads'),
  uploadLocalTranscriptionProvider: { ...localEngine, fallback: likeDictation },
  uploadParakeetModel: text('', 'Local Parakeet model of uploads'),
  uploadCohereModel: text('', 'Local Cohere model of uploads'),
  uploadCloudTranscriptionProvider: text('', 'Cloud speech provider of uploads'),
  uploadCloudTranscriptionModel: text('', 'Cloud speech model of uploads'),
  uploadCloudTranscriptionBaseUrl: text('', 'Address of the custom provider for uploads'),
  uploadCloudTranscriptionMode: text('', 'How the cloud is paid for in uploads'),
};
