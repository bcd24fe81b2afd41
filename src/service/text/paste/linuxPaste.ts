/*
 * Finds the program in front, then tries the desktop's ways in turn until one succeeds. Before
 * each press it sees to it that the text is lent and the program is ready. Failures are gathered
 * on the way, and when nothing is left they go into one error together with the desktop's advice.
 */
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';
import type { DesktopKeys } from './desktops/desktopKeys.ts';
import type { LinuxPasteTarget } from './linuxPasteTarget.ts';
import { NoOtherWay } from './pasteCommand.ts';
import type { PasteKeys, PasteRequest, PressedKeys } from './pasteRequest.ts';
import { type FailedAttempt, PasteSimulationError } from './pasteSimulationError.ts';
import type { Ydotool } from './ydotool.ts';

export interface LinuxPasteNeeds {
  desktop: DesktopKeys;
  programs: OutsidePrograms;
  ydotool: Pick<Ydotool, 'installed' | 'isYdotoolUsable'>;
  logger: Logger;
}

/** Makes the program in front paste, in whichever way this desktop allows. */
export class LinuxPaste implements PasteKeys {
  readonly #needs: LinuxPasteNeeds;

  constructor(needs: LinuxPasteNeeds) {
    this.#needs = needs;
  }

  get helper(): string | null {
    return this.#needs.programs.helper('linux-fast-paste');
  }

  async press({ text, lent, sendingWindow, ...lending }: PasteRequest): Promise<PressedKeys> {
    const { desktop, logger } = this.#needs;
    // Both run at once, but no key is pressed before the clipboard holds the text.
    const [target] = await Promise.all([desktop.findTarget(), lent]);
    logger.debug('Paste target', target, 'clipboard');
    // A window manager may go on naming the pill, which takes no text. The old clipboard would come back over it
    const isOurs =
      target.targetWindowId !== null && target.targetWindowId === String(sendingWindow?.nativeId);
    if (target.isNobody || isOurs) throw new PasteSimulationError('nobodyInFront');

    const front = frontOf(target);
    let isMarkedLent = false;
    const failed: FailedAttempt[] = [];
    for await (const { method, chord, press, settleMs, tool, types = false } of desktop.ways(target, text)) {
      const takesMarked = chord !== 'plain';
      // The marked text is lent at the first way whose chord may paste it, and not again for later
      // ones. With `plain`, `insert`, `terminal` it is lent once, before the second.
      if (takesMarked && !isMarkedLent) await lending.lendPrimarySelection();
      isMarkedLent ||= takesMarked;
      // Handed to ways that ask the user first: by the time of the answer the text may have to be
      // lent anew.
      const lendAgain = async () => {
        await lending.lendAgain();
        if (takesMarked) await lending.lendPrimarySelection();
      };
      await lending.untilReady(settleMs, front);
      try {
        // A way may press other keys than its chord and say so; with no answer the chord stands.
        const pressed = (await press(lendAgain)) ?? chord;
        logger.debug('Keys pressed', { method, windowClass: target.windowClass }, 'clipboard');
        return {
          method,
          restoreAfterMs: desktop.restoreAfterMs,
          isTyped: types,
          isInsert: pressed === 'insert',
        };
      } catch (failure) {
        const error = messageOf(failure);
        logger.warn('The keys could not be pressed this way', { method, error }, 'clipboard');
        if (tool) failed.push({ tool, error });
        // Ends the search where another way could not help either, such as when a held hotkey
        // takes all keys.
        if (failure instanceof NoOtherWay) break;
      }
    }
    logger.error('No way to press the keys was left', failed);
    throw new PasteSimulationError(await desktop.advise(), failed, await this.#hasStoppedDaemon());
  }

  async #hasStoppedDaemon(): Promise<boolean> {
    const { ydotool } = this.#needs;
    return ydotool.installed && !(await ydotool.isYdotoolUsable());
  }
}

/** As the clipboard tells programs apart. */
function frontOf({ targetWindowId: id, windowClass, process }: LinuxPasteTarget): PasteTarget | null {
  // The window id wins over the process: window 7 of process 9 is waited for as `x11-window` 7.
  // With neither, there is nothing to name.
  if (id !== null) return { kind: 'x11-window', id, windowClass };
  return process === null ? null : { kind: 'atspi-pid', id: String(process) };
}
