import { delay } from '../../../shared/async/delay.ts';
import { translate } from '../../core/i18nMain.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import type { MacAccessibility } from './macAccessibility.ts';
import { PASTE_DELAYS, RESTORE_DELAYS } from './pasteDelays.ts';
import type { PasteKeys, PasteRequest, PressedKeys } from './pasteRequest.ts';

export interface MacPasteNeeds {
  programs: OutsidePrograms;
  accessibility: MacAccessibility;
  writeText(text: string): Promise<void>;
}

const TIMEOUT_MS = 3000;
const RETRY_MS = 200;
/** A live transcription gave the program in front time to settle. */
const STREAMED_DELAYS = { helper: 15, script: 50 } as const;
const KEYBOARD_LAYOUT_PROBLEM = 3;
const PRESS_SCRIPT = 'tell application "System Events" to key code 9 using command down';

export class MacPaste implements PasteKeys {
  readonly #needs: MacPasteNeeds;
  #helperFailed = false;

  constructor(needs: MacPasteNeeds) {
    this.#needs = needs;
  }

  /** Gone once it has failed: the script takes over until the next start. */
  get helper(): string | null {
    return this.#helperFailed ? null : this.#needs.programs.helper('macos-fast-paste');
  }

  async press({
    text,
    lent,
    allowClipboardFallback,
    fromStreaming = false,
    untilReady,
  }: PasteRequest): Promise<PressedKeys | null> {
    await lent;
    const mayLeaveOnClipboard = allowClipboardFallback === true;
    if (!this.#needs.accessibility.checkAccessibilityPermissions(mayLeaveOnClipboard)) {
      if (mayLeaveOnClipboard) return null;
      throw new Error(translate('pasteFailure.accessibility'));
    }
    const untilSettled = () => untilReady(this.#settleMs(fromStreaming));
    await untilSettled();
    try {
      return await this.#pressOnce();
    } catch {
      await this.#needs.writeText(text);
      await delay(RETRY_MS);
      await untilSettled();
      return this.#pressOnce();
    }
  }

  #settleMs(fromStreaming: boolean): number {
    if (!fromStreaming) return PASTE_DELAYS.darwin;
    return this.helper === null ? STREAMED_DELAYS.script : STREAMED_DELAYS.helper;
  }

  async #pressOnce(): Promise<PressedKeys> {
    const { helper } = this;
    if (helper !== null && (await this.#runHelper(helper))) {
      return { method: 'cgevent', restoreAfterMs: RESTORE_DELAYS.darwin };
    }
    await this.#pasteMacOSWithOsascript();
    return { method: 'applescript', restoreAfterMs: RESTORE_DELAYS.darwin };
  }

  async #runHelper(helper: string): Promise<boolean> {
    const { code, ended } = await this.#needs.programs.run(helper, [], { timeoutMs: TIMEOUT_MS });
    if (ended === 'timeout') throw timedOut();
    if (code === KEYBOARD_LAYOUT_PROBLEM) {
      throw new Error(translate('pasteFailure.keyboardLayout'));
    }
    this.#helperFailed = code !== 0;
    return code === 0;
  }

  async #pasteMacOSWithOsascript(): Promise<void> {
    const options = { timeoutMs: TIMEOUT_MS };
    const { programs, accessibility } = this.#needs;
    const { code, ended, error, stderr } = await programs.run('osascript', ['-e', PRESS_SCRIPT], options);
    if (ended === 'timeout') throw timedOut();
    if (error) {
      throw new Error(translate('pasteFailure.macCommand', { error: error.message }));
    }
    if (code === 0) return;
    accessibility.forget();
    const reason = stderr.trim() && `: ${stderr.trim()}`;
    throw new Error(translate('pasteFailure.macCode', { code: `${code}${reason}` }));
  }
}

const timedOut = () => new Error(translate('pasteFailure.timedOut', { keys: 'Cmd+V' }));
