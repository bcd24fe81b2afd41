import { translate } from '../../core/i18nMain.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import { PASTE_DELAYS, RESTORE_DELAYS } from './pasteDelays.ts';
import type { PasteKeys, PasteRequest, PressedKeys } from './pasteRequest.ts';

const HELPER_MS = 2000;
const POWERSHELL_MS = 5000;
const SEND_KEYS =
  "[void][System.Reflection.Assembly]::LoadWithPartialName('System.Windows.Forms');[System.Windows.Forms.SendKeys]::SendWait('^v')";
const POWERSHELL_ARGUMENTS = [
  '-NoProfile',
  '-NonInteractive',
  ...['-WindowStyle', 'Hidden'],
  ...['-ExecutionPolicy', 'Bypass'],
  ...['-Command', SEND_KEYS],
];

export class WindowsPaste implements PasteKeys {
  readonly #programs: OutsidePrograms;

  constructor(programs: OutsidePrograms) {
    this.#programs = programs;
  }

  get helper(): string | null {
    return this.#programs.helper('windows-fast-paste.exe');
  }

  /** The helper can bring the right window back first; PowerShell types into whichever is in front. */
  async press({ targetWindow, lent, untilReady }: PasteRequest): Promise<PressedKeys> {
    await lent;
    const { helper } = this;
    if (helper !== null) {
      await untilReady(PASTE_DELAYS.win32_fast);
      if (await this.#pasteWithFastPaste(helper, targetWindow))
        return { method: 'sendinput', restoreAfterMs: RESTORE_DELAYS.win32_fast };
    }
    await untilReady(PASTE_DELAYS.win32_pwsh);
    await this.#pasteWithPowerShell();
    return { method: 'powershell', restoreAfterMs: RESTORE_DELAYS.win32_pwsh };
  }

  async #pasteWithFastPaste(helper: string, targetWindow: string | null | undefined): Promise<boolean> {
    const args = targetWindow ? ['--restore-window', targetWindow] : [];
    return (await this.#programs.run(helper, args, { timeoutMs: HELPER_MS })).code === 0;
  }

  async #pasteWithPowerShell(): Promise<void> {
    const { code, ended, error } = await this.#programs.run('powershell.exe', POWERSHELL_ARGUMENTS, {
      timeoutMs: POWERSHELL_MS,
    });
    if (error) throw new Error(translate('pasteFailure.windowsCommand', { error: error.message }));
    if (ended === 'timeout') throw new Error(translate('pasteFailure.timedOut', { keys: 'Ctrl+V' }));
    if (code !== 0) throw new Error(translate('pasteFailure.windowsCode', { code: String(code) }));
  }
}
