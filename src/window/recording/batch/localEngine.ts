import type { DictationPreviewOptions } from '../../../shared/bridge/dictation.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import { shouldDisplayDictationPreview } from '../rules/dictationPreview.ts';

type IsOnlineModel = (parakeetModel: string) => boolean;

/** An online model recognises while the audio streams in, and its text becomes the transcript. */
export const commitsTextWhileRecording = (
  settings: RecordingSettings,
  isOnlineModel: IsOnlineModel,
): boolean =>
  settings.useLocalWhisper &&
  settings.localTranscriptionProvider === 'nvidia' &&
  isOnlineModel(settings.parakeetModel);

/** Only offline local engines read the 16 kHz copy; the cloud wants the smaller recording. */
export const wantsPcmTap = (settings: RecordingSettings, isOnlineModel: IsOnlineModel): boolean =>
  settings.useLocalWhisper && !commitsTextWhileRecording(settings, isOnlineModel);

export const wantsLivePreview = (settings: RecordingSettings, isOnlineModel: IsOnlineModel): boolean =>
  settings.useLocalWhisper &&
  (settings.showTranscriptionPreview || commitsTextWhileRecording(settings, isOnlineModel));

export function livePreviewOptions(
  settings: RecordingSettings,
  voiceAgentRequested: boolean,
): DictationPreviewOptions {
  const provider = settings.localTranscriptionProvider;
  const models = {
    whisper: settings.whisperModel,
    nvidia: settings.parakeetModel,
    cohere: settings.cohereModel,
  };
  const [language] = settings.preferredLanguage.split('-');
  return {
    provider,
    model: models[provider],
    ...(language && language !== 'auto' && { language }),
    display: shouldDisplayDictationPreview(settings.showTranscriptionPreview, voiceAgentRequested),
  };
}
