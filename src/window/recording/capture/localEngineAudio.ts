/*
 * Decides from the current settings which extra listeners a recording gets beside its recorder,
 * and builds them. A local offline engine gets a PCM tap; a live preview is made for a local
 * engine when the user wants to see it or when the model's streamed text becomes the transcript.
 * Both builders answer null when the listener is not wanted or cannot be set up, so callers handle
 * the two cases alike.
 */
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { DictationPreviewOptions } from '../../../shared/bridge/dictation.ts';
import type { Logger } from '../../../shared/logger.ts';
import { isOnlineParakeetModel } from '../../../shared/speech/parakeetModelInfo.ts';
import { speechRoute } from '../../settings/index.ts';
import { getBaseLanguageCode } from '../../text/languageSupport.ts';
import type { AudioPlatform } from '../audio/audioPlatform.ts';
import { PcmTap } from '../audio/pcmTap.ts';
import type { PcmWorklet } from '../audio/pcmWorklet.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import { localModelOf, type RecordingSettings } from '../recordingSettings.ts';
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
  /**
   * One queue is shared by the previews made here, so a new one begins only after the one before
   * has sent its stop.
   */
  readonly #previewTurns = new SerialQueue();

  constructor(needs: LocalEngineAudioNeeds) {
    this.#needs = needs;
  }

  /** For offline engines only: the cloud wants the smaller recording. */
  startPcmTap(): PcmTap | null {
    const { platform, worklet, getSettings } = this.#needs;
    // A model that commits text while streaming needs no WAV afterwards, so it gets no tap.
    if (speechRoute(getSettings()).mode !== 'local' || this.#commitsText()) return null;
    return this.#attempt(
      'PCM tap unavailable',
      () => new PcmTap({ platform, workletUrl: worklet.getWorkletBlobUrl() }),
    );
  }

  createLivePreview(): LivePreview | null {
    const { platform, worklet, bridge, getSettings } = this.#needs;
    const commitsText = this.#commitsText();
    const settings = getSettings();
    // Text that becomes the transcript needs the listener even when the user has hidden the
    // preview.
    const isWanted = settings.showTranscriptionPreview || commitsText;
    if (!isWanted || speechRoute(settings).mode !== 'local') return null;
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
    const { mode, provider, model } = speechRoute(this.#needs.getSettings());
    return mode === 'local' && provider === 'nvidia' && isOnlineParakeetModel(model);
  }

  /**
   * Fetching the worklet's URL happens inside `create` too, so its failure is also logged as a
   * warning and turned into null.
   */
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
  // Without a base language the key is left out of the options altogether.
  const language = getBaseLanguageCode(spoken);
  return {
    provider: settings.localTranscriptionProvider,
    model: localModelOf(settings),
    ...(language && { language }),
    display: shouldDisplayDictationPreview(settings.showTranscriptionPreview, voiceAgentRequested),
  };
}
