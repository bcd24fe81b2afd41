import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { DictationPreviewOptions } from '../../../shared/bridge/dictation.ts';
import type { Logger } from '../../../shared/logger.ts';
import { isOnlineParakeetModel } from '../../../shared/speech/parakeetModelInfo.ts';
import { getBaseLanguageCode } from '../../text/languageSupport.ts';
import type { AudioPlatform } from '../audio/audioPlatform.ts';
import { PcmTap } from '../audio/pcmTap.ts';
import type { PcmWorklet } from '../audio/pcmWorklet.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import { shouldDisplayDictationPreview } from '../rules/dictationPreview.ts';
import { LivePreview } from './livePreview.ts';

interface LocalEngineAudioNeeds {
  platform: AudioPlatform;
  worklet: PcmWorklet;
  bridge: RecordingBridge;
  logger: Logger;
  getSettings: () => RecordingSettings;
}

/** Makes the 16 kHz listeners that a recording for a local engine has beside it. */
export class LocalEngineAudio {
  readonly #needs: LocalEngineAudioNeeds;
  readonly #previewTurns = new SerialQueue();

  constructor(needs: LocalEngineAudioNeeds) {
    this.#needs = needs;
  }

  /** For offline engines only: the cloud wants the smaller recording. */
  startPcmTap(): PcmTap | null {
    const { platform, worklet, getSettings } = this.#needs;
    if (!getSettings().useLocalWhisper || this.#commitsText()) return null;
    return this.#attempt(
      'PCM tap unavailable',
      () => new PcmTap({ platform, workletUrl: worklet.getWorkletBlobUrl() }),
    );
  }

  createLivePreview(): LivePreview | null {
    const { platform, worklet, bridge, getSettings } = this.#needs;
    const commitsText = this.#commitsText();
    const { useLocalWhisper, showTranscriptionPreview } = getSettings();
    if (!useLocalWhisper || !(showTranscriptionPreview || commitsText)) return null;
    return this.#attempt(
      'Preview worklet setup failed',
      () =>
        new LivePreview({
          platform,
          workletUrl: worklet.getWorkletBlobUrl(),
          bridge,
          turns: this.#previewTurns,
          commitsText,
        }),
    );
  }

  /** An online model recognises while the audio streams in, and its text becomes the transcript. */
  #commitsText(): boolean {
    const { useLocalWhisper, localTranscriptionProvider, parakeetModel } = this.#needs.getSettings();
    return useLocalWhisper && localTranscriptionProvider === 'nvidia' && isOnlineParakeetModel(parakeetModel);
  }

  #attempt<Part>(failure: string, create: () => Part): Part | null {
    try {
      return create();
    } catch (error) {
      this.#needs.logger.warn(failure, { error: String(error) }, 'audio');
      return null;
    }
  }
}

/** `spoken` is what the dictation is spoken in, which one to translate has a setting of its own for. */
export function livePreviewOptions(
  settings: RecordingSettings,
  spoken: string,
  voiceAgentRequested: boolean,
): DictationPreviewOptions {
  const provider = settings.localTranscriptionProvider;
  const models = {
    whisper: settings.whisperModel,
    nvidia: settings.parakeetModel,
    cohere: settings.cohereModel,
  };
  const language = getBaseLanguageCode(spoken);
  return {
    provider,
    model: models[provider],
    ...(language && { language }),
    display: shouldDisplayDictationPreview(settings.showTranscriptionPreview, voiceAgentRequested),
  };
}
