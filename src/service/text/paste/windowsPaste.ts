import { delay } from '../../../shared/async/delay.ts';
import { translate } from '../../core/i18nMain.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import type { PasteKeys, PasteRequest, PressedKeys } from './pasteRequest.ts';

const RESTORE_MS = 500;
const HELPER = { name: 'windows-fast-paste.exe', waitMs: 10, timeoutMs: 2000 } as const;
const POWERSHELL = { waitMs: 40, timeoutMs: 5000 } as const;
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
    return this.#programs.helper(HELPER.name);
  }

  /** The helper can bring the right window back first; PowerShell types into whichever is in front. */
  async press({ targetWindow, lent }: PasteRequest): Promise<PressedKeys> {
    await lent;
    const { helper } = this;
    if (helper !== null && (await this.#runHelper(helper, targetWindow))) {
      return { method: 'sendinput', restoreAfterMs: RESTORE_MS };
    }
    await this.#runPowerShell();
    return { method: 'powershell', restoreAfterMs: RESTORE_MS };
  }

  async #runHelper(helper: string, targetWindow: string | null | undefined): Promise<boolean> {
    await delay(HELPER.waitMs);
    const args = targetWindow ? ['--restore-window', targetWindow] : [];
    return (await this.#programs.run(helper, args, { timeoutMs: HELPER.timeoutMs })).code === 0;
  }

  async #runPowerShell(): Promise<void> {
    await delay(POWERSHELL.waitMs);
    const { timeoutMs } = POWERSHELL;
    const { code, ended, error } = await this.#programs.run('powershell.exe', POWERSHELL_ARGUMENTS, {
      timeoutMs,
    });
    if (error) throw new Error(translate('pasteFailure.windowsCommand', { error: error.message }));
    if (ended === 'timeout') throw new Error(translate('pasteFailure.timedOut', { keys: 'Ctrl+V' }));
    if (code !== 0) throw new Error(translate('pasteFailure.windowsCode', { code: String(code) }));
  }
}
