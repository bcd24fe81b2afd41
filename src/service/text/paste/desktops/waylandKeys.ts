/*
 * Offers the ways that may work on a Wayland desktop without asking anything of its compositor.
 * The window found by `findTarget` decides which ways `ways` yields: the two that speak to X11
 * need its id, the other two do without.
 */
import type { OutsidePrograms } from '../../outsidePrograms.ts';
import { findActiveWindow } from '../../target/activeWindow.ts';
import { describeTarget, type LinuxPasteTarget } from '../linuxPasteTarget.ts';
import { RESTORE_DELAYS } from '../pasteDelays.ts';
import type { DesktopKeys, PasteWay } from './desktopKeys.ts';
import type { KeyTools } from './keyTools.ts';

/** A Wayland desktop of which nothing more is known. */
export class WaylandKeys implements DesktopKeys {
  readonly restoreAfterMs = RESTORE_DELAYS.linux;
  readonly #needs: { tools: KeyTools; programs: OutsidePrograms };

  constructor(needs: { tools: KeyTools; programs: OutsidePrograms }) {
    this.#needs = needs;
  }

  async findTarget(): Promise<LinuxPasteTarget> {
    return describeTarget(await findActiveWindow(this.#needs.programs), { isWayland: true });
  }

  async *ways(target: LinuxPasteTarget): AsyncGenerator<PasteWay> {
    const { tools } = this.#needs;
    // The kernel keyboard reaches native and X11 programs alike, so it comes before the ways that
    // need a window id.
    yield* tools.uinput();
    const isX11Program = target.targetWindowId !== null;
    if (isX11Program) yield* tools.xtest(target);
    yield* await tools.ydotool('insert');
    if (isX11Program) yield* tools.xdotool(target);
  }

  advise(): 'wayland' {
    return 'wayland';
  }
}
