import { basename } from 'node:path';
import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { delay } from '../../../shared/async/delay.ts';
import type { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import type { ClipboardManager } from '../clipboard/clipboardManager.ts';
import { leadToOpenText, lettersBesideCaret, takesName } from '../clipboard/takesText.ts';
import type { LearnedCorrections } from '../learning/learnedCorrections.ts';
import type { PasteOptions, PasteResult } from '../paste/pasteRequest.ts';
import { PasteSimulationError } from '../paste/pasteSimulationError.ts';
import type { SelectionManager } from '../selection/selectionManager.ts';
import type { TextEditMonitor } from '../target/textEditMonitor.ts';
import { takesFileName, withoutStop } from './fileNames.ts';
import { isRestorablePasteTarget } from './restorablePasteTarget.ts';
import { applySmartSpacing } from './smartSpacing.ts';

export interface PasteDictationNeeds {
  platform: Platform;
  /** For their turns at the clipboard. What each text asks before that takes its own time, and they are to keep their order. */
  line: Pick<SerialQueue, 'run'>;
  clipboard: Pick<ClipboardManager, 'pasteText' | 'writeClipboard'>;
  selection: Pick<SelectionManager, 'getWinTarget' | 'settledTarget'>;
  monitor: Pick<TextEditMonitor, 'activateTargetPid' | 'lastTargetPid'>;
  corrections: Pick<LearnedCorrections, 'watchPastedText'>;
  /** Every window of the application. */
  windows(): readonly ShellWindow[];
  /** The first run's demo shows the text itself, in a field that has the focus. */
  isOnboardingDemoActive(): boolean;
}

/** Behind a word that is said anew in the middle of a sentence. */
const GOES_ON = /^[ \u00a0\u202f]?[\p{Ll}.,;:!?。，、；：！？،؛؟]/u;

/** Until the program that had the focus has it again. */
const FOCUS_MS = { hidden: 120, blurred: 80 } as const;
const BLUR_WITHIN_MS = 500;

/** Puts a finished dictation into the program that the user was in. */
export async function pasteDictation(
  needs: PasteDictationNeeds,
  text: string,
  options: PasteOptions,
): Promise<{ success: true; pasted: boolean | null }> {
  // A page without a text would write "undefined" into the user's document
  if (typeof text !== 'string') throw new TypeError('Only a text can be pasted');
  if (needs.isOnboardingDemoActive()) return { success: true, pasted: false };
  const { lastTargetPid } = needs.monitor;
  const { pasting } = await needs.line.run(() => beginPaste(needs, text, options));
  const { pasted } = await pasting;
  if (pasted !== false) needs.corrections.watchPastedText(text, lastTargetPid, options.heard);
  return { success: true, pasted };
}

/**
 * Settles once it has its turn at the clipboard, and not only when it is written: an order that was spoken after several texts
 * would come between them.
 */
async function beginPaste(
  needs: PasteDictationNeeds,
  text: string,
  options: PasteOptions,
): Promise<{ pasting: Promise<PasteResult> }> {
  if (!(await needs.monitor.activateTargetPid())) await yieldFocus(needs.platform, options.sendingWindow);
  await leadToOpenText(
    needs.windows().filter((window) => window !== options.sendingWindow),
    text,
  );
  const isFileName = await takesFileName(await needs.selection.settledTarget());
  const isName = isFileName || (await takesName(needs.windows()));
  const [before, behind] = isFileName ? ['', ''] : await lettersBesideCaret(needs.windows());
  const isPart = GOES_ON.test(behind) && !/\n\s*$/.test(text);
  const written = isName || isPart ? withoutStop(text) : text;
  const spaced = isFileName ? written : applySmartSpacing(written, before, behind);
  // Nobody has taken the focus over
  if (needs.platform === 'linux' && options.sendingWindow?.focused) {
    await needs.clipboard.writeClipboard(spaced, options.sendingWindow);
    throw new PasteSimulationError('nobodyInFront');
  }
  const targetWindow = await windowToBringBack(needs);
  return { pasting: needs.clipboard.pasteText(spaced, { ...options, targetWindow }) };
}

/** The text is never for the window that sends it, be that the pill or the history in the control panel. */
async function yieldFocus(platform: Platform, window: ShellWindow | undefined): Promise<void> {
  if (!window || window.destroyed || !window.focused) return;
  if (platform === 'darwin') {
    await window.hide();
    await delay(FOCUS_MS.hidden);
    await window.showInactive();
  } else {
    const blurred = new Promise<void>((resolve) => window.once('blur', () => resolve()));
    window.blur();
    await answerWithin(blurred, BLUR_WITHIN_MS, undefined);
    await delay(FOCUS_MS.blurred);
  }
}

async function windowToBringBack({
  platform,
  selection,
  windows,
}: PasteDictationNeeds): Promise<string | null> {
  if (platform !== 'win32') return null;
  const target = await selection.getWinTarget();
  const ownWindowHandles = windows().flatMap(({ destroyed, nativeId }) => (destroyed ? [] : [nativeId]));
  const ownExeName = basename(process.execPath);
  return target && isRestorablePasteTarget({ target, ownExeName, ownWindowHandles }) ? target.id : null;
}
