import type { OutsidePrograms } from '../outsidePrograms.ts';

/** A program that puts its standard input on a clipboard, or prints one. */
type ClipboardTool = readonly [program: string, ...args: string[]];

/** The best first. A text never stands among the arguments, which every user of the machine can read. */
const WRITERS = {
  wayland: [['wl-copy', '--type', 'text/plain']],
  x11: [
    ['xclip', '-selection', 'clipboard'],
    ['xsel', '--clipboard', '--input'],
  ],
  /** Its media type follows. */
  picture: [['xclip', '-selection', 'clipboard', '-t']],
  /** What is marked with the mouse: terminals paste it on Shift+Insert. */
  primary: [
    ['wl-copy', '--primary', '--type', 'text/plain'],
    ['xclip', '-selection', 'primary'],
    ['xsel', '--primary', '--input'],
  ],
} as const satisfies Record<string, readonly ClipboardTool[]>;

const READERS = {
  wayland: [['wl-paste', '--no-newline']],
  primary: [
    ['wl-paste', '--primary', '--no-newline'],
    ['xclip', '-selection', 'primary', '-o'],
    ['xsel', '--primary', '--output'],
  ],
} as const satisfies Record<string, readonly ClipboardTool[]>;

const TIMEOUT_MS = 200;

/** Runs programs for one clipboard after the other until one does its work. */
export class ClipboardTools {
  readonly #programs: Pick<OutsidePrograms, 'run' | 'commandExists'>;

  constructor(programs: Pick<OutsidePrograms, 'run' | 'commandExists'>) {
    this.#programs = programs;
  }

  async write(
    to: keyof typeof WRITERS,
    input: string | Uint8Array,
    timeoutMs = TIMEOUT_MS,
    ...further: string[]
  ): Promise<boolean> {
    for (const [program, ...args] of WRITERS[to]) {
      if (!this.#programs.commandExists(program)) continue;
      // A part of it stays in the background to serve the text, and would hold its output open
      const options = { input, timeoutMs, readsOutput: false };
      if ((await this.#programs.run(program, [...args, ...further], options)).code === 0) return true;
    }
    return false;
  }

  async read(from: keyof typeof READERS): Promise<string | null> {
    for (const [program, ...args] of READERS[from]) {
      if (!this.#programs.commandExists(program)) continue;
      const { code, stdout } = await this.#programs.run(program, args, { timeoutMs: TIMEOUT_MS });
      if (code === 0) return stdout;
    }
    return null;
  }
}
