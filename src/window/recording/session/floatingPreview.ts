import type { Bridge } from '../../../shared/bridge/index.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { SettingsFields } from '../../settings/index.ts';
import type { AudioManager } from '../engine/audioManager.ts';
import { buildLiveTranscriptionPreview, shouldShowByokStreamingPreview } from '../rules/dictationPreview.ts';

export interface FloatingPreviewNeeds {
  engine: Pick<AudioManager, 'voiceAgentRequested' | 'streamingFinalText' | 'getStreamingProviderName'>;
  bridge: Pick<Bridge, 'updateDictationPreview' | 'completeDictationPreview' | 'hideDictationPreview'>;
  getSettings(): Pick<SettingsFields, 'showTranscriptionPreview' | 'cloudTranscriptionMode'>;
  logger: Logger;
}

/** The words of a dictation beside the pill, as long as the service shows them. */
export class FloatingPreview {
  readonly #needs: FloatingPreviewNeeds;
  #showsResult = false;

  constructor(needs: FloatingPreviewNeeds) {
    this.#needs = needs;
  }

  /** It belongs to a new dictation from now on. */
  begin(): void {
    this.#showsResult = false;
  }

  /** Shows what a live connection has heard of the sentence being spoken. */
  update(partialText: string): void {
    const { engine, bridge, getSettings, logger } = this.#needs;
    const { showTranscriptionPreview, cloudTranscriptionMode } = getSettings();
    const isWanted = shouldShowByokStreamingPreview(
      showTranscriptionPreview,
      cloudTranscriptionMode,
      engine.voiceAgentRequested,
    );
    // The service itself shows what this provider hears.
    if (!isWanted || engine.getStreamingProviderName() === 'tinfoil-realtime') return;
    bridge
      .updateDictationPreview(buildLiveTranscriptionPreview(engine.streamingFinalText, partialText))
      .catch((error) =>
        logger.warn('Failed to update transcription preview', { error: String(error) }, 'streaming'),
      );
  }

  complete(text: string): void {
    this.#showsResult = true;
    this.#needs.bridge.completeDictationPreview({ text }).catch(() => undefined);
  }

  /** A paste can outlast the start of the next dictation, whose engine would stop listening with the preview. */
  hideResult(): void {
    if (this.#showsResult) this.hide();
  }

  hide(): void {
    this.#needs.bridge.hideDictationPreview().catch(() => undefined);
  }
}
