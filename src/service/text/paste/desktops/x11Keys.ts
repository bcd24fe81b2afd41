import { findActiveWindow } from '../../target/activeWindow.ts';
import { describeTarget, type LinuxPasteTarget } from '../linuxPasteTarget.ts';
import { RESTORE_DELAYS } from '../pasteDelays.ts';
import type { DesktopKeys, PasteWay } from './desktopKeys.ts';
import type { KeyTools, KeyToolsNeeds } from './keyTools.ts';

/** In a terminal a typed line break runs the line as a command. */
const isSafeToType = (text: string) => !/\p{Cc}/u.test(text);

/** Any program may press keys there, and the display server says which window gets them. */
export class X11Keys implements DesktopKeys {
  readonly restoreAfterMs = RESTORE_DELAYS.linux;
  readonly #needs: { programs: KeyToolsNeeds['programs']; tools: KeyTools };

  constructor(needs: { programs: KeyToolsNeeds['programs']; tools: KeyTools }) {
    this.#needs = needs;
  }

  async findTarget(): Promise<LinuxPasteTarget> {
    return describeTarget(await findActiveWindow(this.#needs.programs), { isWayland: false });
  }

  async *ways(target: LinuxPasteTarget, text: string): AsyncGenerator<PasteWay> {
    const { tools } = this.#needs;
    if (!target.ignoresTestKeys) yield* tools.xtest(target);
    yield* tools.xdotool(target);
    yield* await tools.ydotool(target.chord);
    if (target.isTerminal && isSafeToType(text)) yield* tools.typeWithXdotool(target, text);
  }

  advise(): 'x11' {
    return 'x11';
  }
}
