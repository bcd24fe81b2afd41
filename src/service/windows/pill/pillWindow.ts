import type { Logger } from '../../../shared/logger.ts';
import type { PanelStartPosition } from '../../../shared/windows/pillPosition.ts';
import type { Display, Shell, ShellWindow } from '../../../shell/index.ts';
import type { InputState } from '../inputState.ts';
import { type Desktop, PILL_BASE_SIZE, pillWindowSpec, resolveStackingLevel } from '../windowConfig.ts';
import { getMainWindowPosition } from '../windowPosition.ts';

export interface ShowDictationPanelOptions {
  /** Only for a show that the user asked for by hand: the pill never takes the focus from the text being written. */
  focus?: boolean;
  /** Move it to the display that the user works on. */
  reposition?: boolean;
  /** The process being dictated into, as far as it is known. */
  targetPidPromise?: Promise<number | null>;
}

export interface PillWindowNeeds {
  shell: Pick<Shell, 'open' | 'displays'>;
  input: InputState;
  desktop: Desktop;
  logger: Logger;
}

/** The small window above all others whose page owns every dictation. One for the life of the application. */
export class PillWindow {
  readonly #needs: PillWindowNeeds;
  #window: ShellWindow | null = null;
  #startPosition: PanelStartPosition = 'bottom-right';

  constructor(needs: PillWindowNeeds) {
    this.#needs = needs;
  }

  /** Null before it is created and once it is closed. */
  get window(): ShellWindow | null {
    return this.#window;
  }

  async createMainWindow(): Promise<void> {
    const { shell, desktop } = this.#needs;
    const bounds = getMainWindowPosition(
      await this.displayUnderCursor(),
      PILL_BASE_SIZE,
      this.#startPosition,
    );
    const window = await shell.open({ ...pillWindowSpec(desktop), bounds });
    this.#window = window;
    window.on('closed', () => {
      this.#window = null;
    });
  }

  async displayUnderCursor(): Promise<Display> {
    const { displays } = this.#needs.shell;
    try {
      return displays.nearest(await displays.cursor());
    } catch {
      return displays.primary();
    }
  }

  showDictationPanel({ focus = false }: ShowDictationPanelOptions = {}): void {
    const window = this.#window;
    if (window === null || this.#needs.input.now.onboardingActive) return;
    if (!window.visible) void window.showInactive();
    if (focus) window.focus();
  }

  /** The assistant panel, and a command still thinking toward one, keep their window. */
  hideDictationPanel(): void {
    const { assistantPanelOpen, assistantPanelBusy } = this.#needs.input.now;
    if (!assistantPanelOpen && !assistantPanelBusy) void this.#window?.hide();
  }

  isDictationPanelVisible(): boolean {
    return this.#window?.visible === true && !this.#window.minimized;
  }

  enforceMainWindowOnTop(): void {
    this.#window?.setLevel(resolveStackingLevel(this.#needs.desktop));
  }
}
