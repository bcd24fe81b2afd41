import type { OutsidePrograms } from '../../outsidePrograms.ts';
import { findActiveWindow } from '../../target/activeWindow.ts';
import { describeTarget, type LinuxPasteTarget } from '../linuxPasteTarget.ts';
import { RESTORE_DELAYS } from '../pasteDelays.ts';
import type { DesktopKeys, PasteAdvice, PasteWay } from './desktopKeys.ts';
import type { KeyTools } from './keyTools.ts';

/** The smaller compositors let any program make a keyboard of its own. */
export class WlrootsKeys implements DesktopKeys {
  readonly restoreAfterMs = RESTORE_DELAYS.linux;
  protected readonly programs: OutsidePrograms;
  readonly #tools: KeyTools;

  constructor({ programs, tools }: { programs: OutsidePrograms; tools: KeyTools }) {
    this.programs = programs;
    this.#tools = tools;
  }

  async findTarget(): Promise<LinuxPasteTarget> {
    return describeTarget(await findActiveWindow(this.programs), { isWayland: true });
  }

  async *ways(target: LinuxPasteTarget): AsyncGenerator<PasteWay> {
    const tools = this.#tools;
    const isX11Program = target.targetWindowId !== null;
    // It reads the first key of a new keyboard by the layout of the old one, for Escape
    if (isX11Program) yield* tools.xtest(target);
    yield* tools.wtype(target.chord);
    yield* tools.uinput();
    yield* await tools.ydotool('insert');
    if (isX11Program) yield* tools.xdotool(target);
  }

  advise(): PasteAdvice {
    return this.#tools.has('wtype') ? 'linux' : 'needsWtype';
  }
}
