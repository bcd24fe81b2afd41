import type { ShellWindow } from '../../shell/index.ts';

const PAGE_ENDS = ['document-start', 'page-gone', 'closed'] as const;

/** Notes of which nothing goes up yet: their window still offers to take back what was done with them. */
export class HeldNotes {
  readonly #byWindow = new Map<ShellWindow, Set<number>>();

  /** It ends with the window's page at the latest. */
  hold(window: ShellWindow, noteId: number): void {
    const notes = this.#byWindow.get(window) ?? this.#notesOf(window);
    notes.add(noteId);
  }

  release(window: ShellWindow, noteId: number): void {
    this.#byWindow.get(window)?.delete(noteId);
  }

  has(noteId: number): boolean {
    return [...this.#byWindow.values()].some((notes) => notes.has(noteId));
  }

  #notesOf(window: ShellWindow): Set<number> {
    const notes = new Set<number>();
    this.#byWindow.set(window, notes);
    for (const end of PAGE_ENDS) window.on(end, () => notes.clear());
    return notes;
  }
}
