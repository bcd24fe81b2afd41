import type { PasteTarget, WindowsTarget } from './pasteTarget.ts';

/** Remembers which window the user was in when a dictation began. */
export class SelectionManager {
  readonly #find: () => Promise<PasteTarget | null>;
  #lastTarget: PasteTarget | null = null;
  #probe: Promise<PasteTarget | null> | null = null;

  constructor(find: () => Promise<PasteTarget | null>) {
    this.#find = find;
  }

  /** Called at every press, before the pill shows. Only the newest look counts. */
  async captureTarget(): Promise<void> {
    this.#lastTarget = null;
    const probe = this.#find().catch(() => null);
    this.#probe = probe;
    const target = await probe;
    if (this.#probe !== probe) return;
    this.#lastTarget = target;
    this.#probe = null;
  }

  /** The window to bring back before a paste, on Windows. */
  async getWinTarget(): Promise<WindowsTarget | null> {
    const target = await this.#settledTarget();
    return target?.kind === 'win-hwnd' ? target : null;
  }

  async #settledTarget(): Promise<PasteTarget | null> {
    while (this.#probe) await this.#probe;
    return this.#lastTarget;
  }
}
