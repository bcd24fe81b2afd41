import type { ShellWindow } from '../../shell/index.ts';

const PAGE_ENDS = ['document-start', 'page-gone', 'closed'] as const;

/** Notes of which nothing goes up yet: their window still offers to take back what was done with them. */
export class HeldNotes {
  /** A note stands there once for each of its notices. */
  readonly #byWindow = new Map<ShellWindow, number[]>();

  /** It ends with the window's page at the latest. */
  hold(window: ShellWindow, noteId: number): void {
    if (!this.#byWindow.has(window))
      for (const end of PAGE_ENDS) window.on(end, () => this.#byWindow.set(window, []));
    this.#byWindow.set(window, [...(this.#byWindow.get(window) ?? []), noteId]);
  }

  release(window: ShellWindow, noteId: number): void {
    const held = this.#byWindow.get(window) ?? [];
    const at = held.indexOf(noteId);
    if (at >= 0) held.splice(at, 1);
  }

  has(noteId: number): boolean {
    return [...this.#byWindow.values()].some((notes) => notes.includes(noteId));
  }
}
