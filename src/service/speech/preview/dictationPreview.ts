import {
  type DictationPreviewOptions,
  type DictationPreviewStop,
  dictationPreviewMembers,
} from '../../../shared/bridge/dictation.ts';
import { hasTextContent } from '../../../shared/looseJson.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { PreviewListener, type PreviewNeeds } from './previewListener.ts';

const DONE = { success: true };
const NOT_STREAMED = { success: true, streamed: false, text: '' };

/** The live text in the pill, from the start of a dictation to its result. */
class DictationPreview {
  readonly #needs: PreviewNeeds;
  #listener: PreviewListener | null = null;
  #isOpen = false;

  constructor(needs: PreviewNeeds) {
    this.#needs = needs;
  }

  async start(options: DictationPreviewOptions): Promise<void> {
    this.stop();
    this.#listener = new PreviewListener(options, this.#needs);
    this.#isOpen = this.#listener.isShown;
    if (this.#isOpen) this.#needs.previews.showTranscriptionPreview('');
    await this.#listener.begin();
  }

  hear(chunk: Uint8Array): void {
    this.#listener?.hear(chunk);
  }

  /** `streamed` tells the recorder that it may take the text as the dictation's own. */
  async finish({ showCleanup = false, flushed = true } = {}): Promise<DictationPreviewStop> {
    const { previews } = this.#needs;
    const listener = this.#listener;
    const heard = await listener?.finish();
    if (listener !== this.#listener) return NOT_STREAMED;
    this.#listener = null;
    if (this.#isOpen && heard?.text) previews.showTranscriptionPreview(heard.text);
    if (this.#isOpen) previews.holdTranscriptionPreview(showCleanup === true);
    return heard ? { success: true, streamed: flushed && !heard.truncated, text: heard.text } : NOT_STREAMED;
  }

  /** A provider's text, which the window hands on. */
  update(text: unknown): void {
    if (!hasTextContent(text)) return;
    if (!this.#isOpen) this.stop();
    this.#isOpen = true;
    this.#needs.previews.showTranscriptionPreview(text);
  }

  complete(text: unknown): void {
    if (!this.#isOpen) return;
    if (hasTextContent(text)) this.#needs.previews.completeTranscriptionPreview(text);
    else this.hide();
  }

  hide(): void {
    this.stop();
    this.#needs.previews.hideTranscriptionPreview();
  }

  stop(): void {
    this.#listener?.close();
    this.#listener = null;
    this.#isOpen = false;
  }
}

/** Only a start and a stop ever wait, so a late partial cannot overtake a result or a dismissal. */
export function createDictationPreview(hub: Hub, needs: PreviewNeeds): DictationPreview {
  const preview = new DictationPreview(needs);
  const done = (_outcome: unknown) => DONE;
  hub.handle(dictationPreviewMembers, {
    startDictationPreview: (_window, options) => preview.start(Object(options)).then(done),
    sendDictationPreviewAudio: (_window, chunk) => preview.hear(chunk),
    stopDictationPreview: (_window, options) => preview.finish(options ?? {}),
    updateDictationPreview: (_window, text) => done(preview.update(text)),
    completeDictationPreview: (_window, result) => done(preview.complete(result?.text)),
    dismissDictationPreview: () => done(preview.hide()),
    hideDictationPreview: () => done(preview.hide()),
  });
  return preview;
}
