import type { OutsidePrograms } from '../../outsidePrograms.ts';
import { askAccessibleProgram } from '../../target/accessibleProgram.ts';
import { findActiveWindow, unknownWindow } from '../../target/activeWindow.ts';
import { describeTarget, type LinuxPasteTarget } from '../linuxPasteTarget.ts';
import { RESTORE_DELAYS } from '../pasteDelays.ts';
import { adviseConsent, type ConsentedKeys, consentedWays } from './consentedWays.ts';
import type { DesktopKeys, PasteWay } from './desktopKeys.ts';

export class GnomeKeys implements DesktopKeys {
  readonly restoreAfterMs = RESTORE_DELAYS.linux;
  readonly #needs: ConsentedKeys & { programs: OutsidePrograms };

  constructor(needs: ConsentedKeys & { programs: OutsidePrograms }) {
    this.#needs = needs;
  }

  async findTarget(): Promise<LinuxPasteTarget> {
    const { programs } = this.#needs;
    const [window, { inFront, silent }] = await Promise.all([
      findActiveWindow(programs),
      askAccessibleProgram(programs),
    ]);
    // While a native program is in front, a window of the desktop's own may be named, which has no class
    const isX11Program = window.windowClass !== null;
    const front = isX11Program ? window : { ...unknownWindow, pid: Number(inFront) || null };
    const target = describeTarget(front, { isWayland: true });
    // The text waits for it. What it pastes on is not known from one that may be behind
    return { ...target, process: target.process ?? (Number(silent) || null) };
  }

  async *ways(target: LinuxPasteTarget): AsyncGenerator<PasteWay> {
    const { tools, keyboard } = this.#needs;
    // Older versions ask anew after each start, but not about X11 programs. Newer ones ask about these keys too, and
    // lose them meanwhile
    if (target.targetWindowId !== null && !(await keyboard.isRemembered())) yield* tools.xtest(target);
    yield* consentedWays(this.#needs, target);
  }

  advise() {
    return adviseConsent(this.#needs);
  }
}
