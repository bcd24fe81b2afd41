import type { Platform } from '../../shared/platform.ts';
import type { ShellWindow } from '../../shell/index.ts';
import type { InputState } from '../windows/inputState.ts';
import type { HotkeyManager } from './hotkeyManager.ts';

export interface HotkeyCaptureNeeds {
  platform: Platform;
  hotkeys: Pick<HotkeyManager, 'setListeningMode'>;
  input: InputState;
}

/** While a window records a new hotkey, no hotkey of the application does anything. */
export class HotkeyCapture {
  readonly #needs: HotkeyCaptureNeeds;
  /** Forgets the window that records. */
  #unfollow = () => {};

  constructor(needs: HotkeyCaptureNeeds) {
    this.#needs = needs;
  }

  async set(window: ShellWindow, enabled: boolean): Promise<{ success: true; skipped?: true }> {
    const { platform, hotkeys, input } = this.#needs;
    if (enabled) focusWindowsHotkeyCaptureWindow(window, platform);
    if (input.now.capturingHotkey === enabled) return { success: true, skipped: true };
    this.#unfollow();
    if (enabled) this.#follow(window);
    input.change({ capturingHotkey: enabled });
    await hotkeys.setListeningMode(enabled);
    return { success: true };
  }

  /** A page that crashes or reloads never says that it is done. */
  #follow(window: ShellWindow): void {
    const ends = ['document-start', 'page-gone', 'closed'] as const;
    const leave = () => void this.set(window, false);
    for (const end of ends) window.on(end, leave);
    this.#unfollow = () => {
      for (const end of ends) window.off(end, leave);
    };
  }
}

/** On Windows the first key goes to whichever window is in front, whatever field of the page has the focus. */
function focusWindowsHotkeyCaptureWindow(window: ShellWindow, platform: Platform): void {
  if (platform !== 'win32' || window.destroyed) return;
  if (window.minimized) window.restore();
  if (window.visible) window.focus();
  else void window.show();
}
