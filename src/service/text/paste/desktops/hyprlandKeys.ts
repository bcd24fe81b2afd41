/*
 * Finds the window in front by asking Hyprland and lists the ways to make it paste. Control runs
 * from `findTarget`, whose chord feeds `ways`, to the caller, which takes one way at a time. As
 * `ways` is a generator, a later tool is looked for only when the caller wants another way.
 */
import type { Logger } from '../../../../shared/logger.ts';
import type { OutsidePrograms } from '../../outsidePrograms.ts';
import { findHyprlandWindow } from '../../target/hyprlandWindow.ts';
import { describeTarget, type LinuxPasteTarget, type PasteChord } from '../linuxPasteTarget.ts';
import { runPasteCommand } from '../pasteCommand.ts';
import { RESTORE_DELAYS } from '../pasteDelays.ts';
import type { DesktopKeys, PasteAdvice, PasteWay } from './desktopKeys.ts';
import type { KeyTools } from './keyTools.ts';

/** The compositor's own way to press keys that every layout has, in the words of its newer and its older versions. */
const DISPATCHES = [
  // Without a named window this compositor may hold the modifiers down
  ['hl.dsp.send_shortcut({ mods = "SHIFT", key = "Insert", window = "activewindow" })'],
  ['sendshortcut', 'SHIFT, Insert, activewindow'],
];

export class HyprlandKeys implements DesktopKeys {
  readonly restoreAfterMs = RESTORE_DELAYS.linux;
  readonly #needs: { tools: KeyTools; programs: OutsidePrograms; logger: Logger };

  constructor(needs: { tools: KeyTools; programs: OutsidePrograms; logger: Logger }) {
    this.#needs = needs;
  }

  async findTarget(): Promise<LinuxPasteTarget> {
    const window = await findHyprlandWindow(this.#needs);
    // Further on an id is taken for that of an X11 window, to which keys can be sent by number, so
    // none is passed on.
    return describeTarget({ ...window, id: null }, { isWayland: true });
  }

  async *ways({ chord }: LinuxPasteTarget): AsyncGenerator<PasteWay> {
    const { tools } = this.#needs;
    yield* tools.wtype(chord);
    if (tools.has('hyprctl')) yield* this.#shortcuts(chord);
    yield* tools.uinput();
    yield* await tools.ydotool('insert');
  }

  advise(): PasteAdvice {
    return this.#needs.tools.has('wtype') ? 'linux' : 'needsWtype';
  }

  /**
   * Gives a way for each wording, the newer first, so that a failure of the one leads the caller
   * on to the other.
   */
  #shortcuts(chord: PasteChord): PasteWay[] {
    return DISPATCHES.map((dispatch) => {
      const command = { program: 'hyprctl', args: ['dispatch', ...dispatch], expectedOutput: 'ok' };
      const press = () => runPasteCommand(this.#needs.programs, command);
      return { method: 'hyprland-sendshortcut', chord, press };
    });
  }
}
