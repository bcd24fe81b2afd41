import type { OutsidePrograms } from '../../outsidePrograms.ts';
import { findAccessibleProgram } from '../../target/accessibleProgram.ts';
import { findActiveWindow, unknownWindow } from '../../target/activeWindow.ts';
import { describeTarget, type LinuxPasteTarget } from '../linuxPasteTarget.ts';
import { RESTORE_DELAYS } from '../pasteDelays.ts';
import { adviseConsent, type ConsentedKeys, consentedWays } from './consentedWays.ts';
import type { DesktopKeys, PasteWay } from './desktopKeys.ts';

/** Without its answer the keys are those that paste anywhere, but take a mark away. */
const ACCESSIBILITY_MS = 200;

export class GnomeKeys implements DesktopKeys {
  readonly restoreAfterMs = RESTORE_DELAYS.linux;
  readonly #needs: ConsentedKeys & { programs: OutsidePrograms };

  constructor(needs: ConsentedKeys & { programs: OutsidePrograms }) {
    this.#needs = needs;
  }

  async findTarget(): Promise<LinuxPasteTarget> {
    const { programs } = this.#needs;
    const window = await findActiveWindow(programs);
    if (window.windowClass !== null) return describeTarget(window, { isWayland: true });
    // A native program is in front. The window that was named then, if any, is one of the desktop's own
    const pid = Number(await findAccessibleProgram(programs, ACCESSIBILITY_MS)) || null;
    return describeTarget({ ...unknownWindow, pid }, { isWayland: true });
  }

  async *ways(target: LinuxPasteTarget): AsyncGenerator<PasteWay> {
    const { tools, keyboard } = this.#needs;
    // Older versions ask anew after each start, but not about X11 programs. Newer ones ask about these keys too, and
    // lose them meanwhile
    if (target.targetWindowId !== null && !(await keyboard.isRemembered())) yield* tools.xtest(target);
    yield* consentedWays(this.#needs, target.chord);
  }

  advise() {
    return adviseConsent(this.#needs);
  }
}
