import type { OutsidePrograms } from '../../outsidePrograms.ts';
import type { LinuxPasteTarget, PasteChord } from '../linuxPasteTarget.ts';
import {
  demandSuccess,
  NoOtherWay,
  type PasteCommand,
  PasteTimeout,
  runPasteCommand,
} from '../pasteCommand.ts';
import { PASTE_DELAYS } from '../pasteDelays.ts';
import { HOTKEY_HELD, pressWithHelper } from '../pressWithHelper.ts';
import type { Ydotool } from '../ydotool.ts';
import type { PasteWay } from './desktopKeys.ts';

export interface KeyToolsNeeds {
  programs: OutsidePrograms;
  ydotool: Ydotool;
}

const CHORDS = {
  insert: {
    wtype: ['-M', 'shift', '-k', 'Insert', '-m', 'shift'],
    helper: ['--shift-insert'],
    xdotool: 'shift+Insert',
  },
  terminal: {
    wtype: ['-M', 'ctrl', '-M', 'shift', '-k', 'v', '-m', 'shift', '-m', 'ctrl'],
    helper: ['--terminal'],
    xdotool: 'ctrl+shift+v',
  },
  plain: { wtype: ['-M', 'ctrl', '-k', 'v', '-m', 'ctrl'], helper: [], xdotool: 'ctrl+v' },
} as const satisfies Record<PasteChord, object>;

/** `wtype` makes a keyboard of the keys that it is told, and programs with GTK 3 overlook the last key of a keyboard. */
export const ANOTHER_KEY = ['-p', 'VoidSymbol'] as const;

/** The programs that press keys on Linux, each as a way to paste. One that is missing is no way. */
export class KeyTools {
  readonly #needs: KeyToolsNeeds;
  /** It hung once, which is to be paid for once, not at every paste. */
  #uinputHangs = false;

  constructor(needs: KeyToolsNeeds) {
    this.#needs = needs;
  }

  has(program: string): boolean {
    return this.#needs.programs.commandExists(program);
  }

  /** Our own helper, through the display server of X11 programs. */
  xtest({ chord, targetWindowId }: LinuxPasteTarget): PasteWay[] {
    const program = this.#needs.programs.helper('linux-fast-paste');
    if (program === null) return [];
    const window = targetWindowId === null ? [] : ['--window', targetWindowId];
    const args = [...window, ...CHORDS[chord].helper];
    const press = async () => {
      const outcome = await pressWithHelper(this.#needs.programs, program, args);
      if (outcome.code === HOTKEY_HELD) throw new NoOtherWay('A held hotkey takes all keys');
      demandSuccess(outcome, 'linux-fast-paste');
    };
    return [{ method: 'xtest', chord, press }];
  }

  /** A keyboard of the kernel, which belongs to users who were given the right to it. */
  uinput(): PasteWay[] {
    const program = this.#needs.programs.helper('linux-fast-paste');
    if (program === null || this.#uinputHangs) return [];
    const command = { program, args: ['--uinput', '--shift-insert'], label: 'linux-fast-paste uinput' };
    const press = () =>
      this.#press(command).catch((failure) => {
        this.#uinputHangs ||= failure instanceof PasteTimeout;
        throw failure;
      });
    return [{ method: 'uinput', chord: 'insert', press }];
  }

  wtype(chord: PasteChord): PasteWay[] {
    if (!this.has('wtype')) return [];
    const press = () => this.#press({ program: 'wtype', args: [...CHORDS[chord].wtype, ...ANOTHER_KEY] });
    return [{ method: 'wtype', chord, press }];
  }

  /** Speaks to X11 programs only. It also ends well when the window in front never got its keys. */
  xdotool(target: LinuxPasteTarget): PasteWay[] {
    if (!this.has('xdotool')) return [];
    const args = [...activation(target), 'key', CHORDS[target.chord].xdotool];
    const press = () => this.#press({ program: 'xdotool', args });
    return [{ method: 'xdotool', chord: target.chord, press, settleMs: PASTE_DELAYS.linux, tool: 'xdotool' }];
  }

  typeWithXdotool(target: LinuxPasteTarget, text: string): PasteWay[] {
    if (!this.has('xdotool')) return [];
    const args = [...activation(target), 'type', '--clearmodifiers', '--file', '-'];
    const press = () => this.#press({ program: 'xdotool', args, input: text });
    const way = { method: 'xdotool-type', chord: target.chord, settleMs: PASTE_DELAYS.linux } as const;
    return [{ ...way, press, tool: 'xdotool type', types: true }];
  }

  /** Only where its daemon runs, which the user has to set up. */
  async ydotool(chord: PasteChord): Promise<PasteWay[]> {
    const { ydotool } = this.#needs;
    if (!(await ydotool.isYdotoolUsable())) return [];
    const args = await ydotool.pasteArguments();
    const press = () => this.#press({ program: 'ydotool', args });
    return [{ method: 'ydotool', chord, press, tool: 'ydotool' }];
  }

  #press(command: PasteCommand): Promise<void> {
    return runPasteCommand(this.#needs.programs, command);
  }
}

/** So that the keys go to the program that was looked at. */
const activation = ({ targetWindowId }: LinuxPasteTarget): string[] =>
  targetWindowId === null ? [] : ['windowactivate', '--sync', targetWindowId];
