import type { Bridge } from '../../../shared/bridge/index.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { SettingsFields } from '../../settings/index.ts';
import type { AudioManager } from '../engine/audioManager.ts';
import type { Dictation } from '../engine/dictation.ts';
import { shouldDisplayDictationPreview } from '../rules/dictationPreview.ts';

export interface FloatingPreviewNeeds {
  engine: Pick<AudioManager, 'getStreamingProviderName'>;
  bridge: Pick<Bridge, 'updateDictationPreview' | 'completeDictationPreview' | 'hideDictationPreview'>;
  getSettings(): Pick<SettingsFields, 'showTranscriptionPreview'>;
  logger: Logger;
}

/** The words of the newest dictation beside the pill, as long as the service shows them. Older ones end unseen. */
export class FloatingPreview {
  readonly #needs: FloatingPreviewNeeds;
  #owner: Dictation | null = null;

  constructor(needs: FloatingPreviewNeeds) {
    this.#needs = needs;
  }

  begin(dictation: Dictation): void {
    this.#owner = dictation;
  }

  /** Shows what a live connection has heard so far. */
  update(dictation: Dictation): void {
    const { engine, bridge, getSettings, logger } = this.#needs;
    const { showTranscriptionPreview } = getSettings();
    const isWanted = shouldDisplayDictationPreview(showTranscriptionPreview, dictation.voiceAgentRequested);
    // The service itself shows what this provider hears.
    if (!isWanted || engine.getStreamingProviderName() === 'tinfoil-realtime' || dictation !== this.#owner)
      return;
    bridge
      .updateDictationPreview(dictation.liveText)
      .catch((error) =>
        logger.warn('Failed to update transcription preview', { error: String(error) }, 'streaming'),
      );
  }

  complete(dictation: Dictation, text: string): void {
    if (dictation === this.#owner)
      this.#needs.bridge.completeDictationPreview({ text }).catch(() => undefined);
  }

  hide(dictation: Dictation): void {
    if (dictation === this.#owner) this.#needs.bridge.hideDictationPreview().catch(() => undefined);
  }
}
