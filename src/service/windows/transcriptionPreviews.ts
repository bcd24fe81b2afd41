import type { ShellWindow } from '../../shell/index.ts';
import type { Push } from '../core/hub/hub.ts';
import type { InputState } from './inputState.ts';
import type { PillWindow } from './pill/pillWindow.ts';

interface TranscriptionPreviewNeeds {
  pill: Pick<PillWindow, 'window' | 'showDictationPanel' | 'enforceMainWindowOnTop'>;
  input: Pick<InputState, 'now'>;
  push: Pick<Push, 'to'>;
  /** The agent pill, once its page is ready. */
  agentPill?(): ShellWindow | null;
}

/** Carries a dictation's live text to the pill, and to the agent pill while the assistant panel has the pill's window. */
export class TranscriptionPreviews {
  readonly #needs: TranscriptionPreviewNeeds;

  constructor(needs: TranscriptionPreviewNeeds) {
    this.#needs = needs;
  }

  /** Texts come several times a second, so a window that is in sight is not stacked anew. */
  showTranscriptionPreview(text: string): void {
    const { pill, push } = this.#needs;
    const readers = this.#readers();
    for (const window of readers) push.to(window, 'onPreviewText', text);
    if (readers.length === 0 || pill.window?.visible) return;
    pill.showDictationPanel();
    pill.enforceMainWindowOnTop();
  }

  appendTranscriptionPreview(text: string): void {
    for (const window of this.#readers()) this.#needs.push.to(window, 'onPreviewAppend', text);
  }

  /** The speech is over; the text stays while the result is made. */
  holdTranscriptionPreview(showCleanup: boolean): void {
    for (const window of this.#readers()) this.#needs.push.to(window, 'onPreviewHold', { showCleanup });
  }

  completeTranscriptionPreview(text: string): void {
    const readers = this.#readers();
    for (const window of readers) this.#needs.push.to(window, 'onPreviewResult', { text });
    if (readers.length > 0) this.#needs.pill.enforceMainWindowOnTop();
  }

  hideTranscriptionPreview(): void {
    const { pill, agentPill, push } = this.#needs;
    for (const window of pill.window ? [pill.window, agentPill?.() ?? null] : [])
      push.to(window, 'onPreviewHide');
  }

  #readers(): Array<ShellWindow | null> {
    const { pill, input, agentPill } = this.#needs;
    const { onboardingActive, assistantPanelOpen, inputKind } = input.now;
    if (!pill.window || onboardingActive) return [];
    return assistantPanelOpen && inputKind === 'dictation'
      ? [pill.window, agentPill?.() ?? null]
      : [pill.window];
  }
}
