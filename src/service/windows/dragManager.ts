import { delay } from '../../shared/async/delay.ts';
import type { DragResult } from '../../shared/bridge/windowRecords.ts';
import type { Logger } from '../../shared/logger.ts';
import type { Displays, Rect, ShellWindow } from '../../shell/index.ts';
import { clampToWorkArea } from './windowPosition.ts';

interface Drag {
  window: ShellWindow;
}

const SAMPLE_EVERY_MS = 16;

/** Moves a frameless window with the pointer from when its page asks until its page says that the button is up. */
export class DragManager {
  readonly #displays: Displays;
  readonly #logger: Logger;
  #drag: Drag | null = null;

  constructor(displays: Displays, logger: Logger) {
    this.#displays = displays;
    this.#logger = logger;
  }

  isDragActive(): boolean {
    return this.#drag !== null && !this.#drag.window.destroyed;
  }

  startWindowDrag(window: ShellWindow | null): DragResult {
    if (window === null || window.destroyed) return { success: false, message: 'Window not available' };
    const drag = { window };
    this.#drag = drag;
    this.#logger.info('Window drag started', undefined, 'window-drag');
    this.#follow(drag).catch((failure) => {
      this.#logger.error('Error updating window position:', failure);
      if (this.#drag === drag) this.stopWindowDrag();
    });
    return { success: true };
  }

  stopWindowDrag(): DragResult {
    this.#drag = null;
    this.#logger.info('Window drag stopped', undefined, 'window-drag');
    return { success: true };
  }

  async #follow(drag: Drag): Promise<void> {
    const { window } = drag;
    const start = window.getBounds();
    const grip = await this.#displays.cursor();
    while (this.#drag === drag && this.isDragActive()) {
      const cursor = await this.#displays.cursor();
      if (this.#drag !== drag) return;
      await this.#move(window, { ...start, x: start.x + cursor.x - grip.x, y: start.y + cursor.y - grip.y });
      await delay(SAMPLE_EVERY_MS);
    }
  }

  /**
   * The display is the one under the window's centre. Near the border of two displays of different sizes, the one
   * under the pointer would allow positions where the window is invisible.
   */
  async #move(window: ShellWindow, wanted: Rect): Promise<void> {
    const { x, y, width, height } = window.getBounds();
    const bounds = { x: wanted.x, y: wanted.y, width, height };
    const display = this.#displays.nearest({ x: bounds.x + width / 2, y: bounds.y + height / 2 });
    const corner = clampToWorkArea(bounds, display);
    if (corner.x !== x || corner.y !== y) await window.setBounds({ ...bounds, ...corner });
  }
}
