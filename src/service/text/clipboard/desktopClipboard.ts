import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { Clipboard, ClipboardContent, ShellWindow } from '../../../shell/index.ts';
import type { LinuxSessionInfo } from '../../windows/linuxSession.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

export interface DesktopClipboardNeeds {
  platform: Platform;
  session(): LinuxSessionInfo;
  clipboard: Clipboard;
  programs: Pick<OutsidePrograms, 'run' | 'has'>;
}

export interface SavedClipboard {
  content: ClipboardContent;
  /** The text last marked with the mouse, which terminals paste on Shift+Insert. Null where there is none. */
  marked: string | null;
}

/** A program that writes its standard input to a clipboard, or a clipboard to its standard output. */
type ClipboardTool = [program: string, args: string[], timeoutMs: number];

const TOOLS = {
  /** The text never stands among the arguments, which every user of the machine can read. */
  write: {
    wayland: ['wl-copy', ['--type', 'text/plain'], 200],
    waylandMarked: ['wl-copy', ['--primary', '--type', 'text/plain'], 200],
    x11: ['xclip', ['-selection', 'clipboard'], 200],
    x11Other: ['xsel', ['--clipboard', '--input'], 200],
    x11Marked: ['xclip', ['-selection', 'primary'], 200],
    x11MarkedOther: ['xsel', ['--primary', '--input'], 200],
  },
  read: {
    waylandMarked: ['wl-paste', ['--primary', '--no-newline'], 200],
    x11Marked: ['xclip', ['-selection', 'primary', '-o'], 200],
    x11MarkedOther: ['xsel', ['--primary', '--output'], 200],
  },
} satisfies Record<string, Record<string, ClipboardTool>>;

const MARKED_ANSWER_MS = 200;

/** Every clipboard that the desktop has: a Wayland session keeps one for each of its two display servers. */
export class DesktopClipboard {
  readonly #needs: DesktopClipboardNeeds;

  constructor(needs: DesktopClipboardNeeds) {
    this.#needs = needs;
  }

  readText(): Promise<string> {
    return this.#needs.clipboard.readText();
  }

  async writeText(text: string, sendingWindow?: ShellWindow): Promise<void> {
    if (this.#isWayland) await this.#writeBesideShell(text, sendingWindow);
    await this.#needs.clipboard.write({ text });
  }

  async save(): Promise<SavedClipboard> {
    const content = await this.#needs.clipboard.read();
    const held = Object.entries(content).filter(([, value]) => value.length > 0);
    return { content: Object.fromEntries(held), marked: await this.#readMarked() };
  }

  /** Puts a text wherever the program in front may look for it. */
  async lend(text: string, sendingWindow?: ShellWindow): Promise<void> {
    await this.writeText(text, sendingWindow);
    await this.#writeMarked(text);
  }

  async restore({ content, marked }: SavedClipboard, sendingWindow?: ShellWindow): Promise<void> {
    const { text = '', ...others } = content;
    if (Object.keys(others).length > 0) await this.#needs.clipboard.write(content);
    else await this.writeText(text, sendingWindow);
    if (marked !== null) await this.#writeMarked(marked);
  }

  get #isWayland(): boolean {
    return this.#needs.platform === 'linux' && this.#needs.session().isWayland;
  }

  async #writeBesideShell(text: string, sendingWindow: ShellWindow | undefined): Promise<void> {
    const { wayland, x11, x11Other } = TOOLS.write;
    // What the keys reach on KDE looks at the clipboard of X11 programs, and the two are out of step
    if (this.#needs.session().isKde) {
      await this.#writeWithOne([x11, x11Other], text);
    } else if (!(await this.#writeWithOne([wayland], text)) && sendingWindow && !sendingWindow.destroyed) {
      sendingWindow.evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`).catch(() => undefined);
    }
  }

  async #writeMarked(text: string): Promise<void> {
    const { waylandMarked, x11Marked, x11MarkedOther } = TOOLS.write;
    if (this.#needs.platform !== 'linux') return;
    if (this.#isWayland && (await this.#writeWithOne([waylandMarked, x11Marked, x11MarkedOther], text)))
      return;
    const { clipboard } = this.#needs;
    await (text ? clipboard.write({ text }, 'primary') : clipboard.clear('primary')).catch(() => undefined);
  }

  async #readMarked(): Promise<string | null> {
    const { waylandMarked, x11Marked, x11MarkedOther } = TOOLS.read;
    if (this.#needs.platform !== 'linux') return null;
    if (this.#isWayland) {
      const text = await this.#readWithOne([waylandMarked, x11Marked, x11MarkedOther]);
      if (text !== null) return text;
    }
    const reading = this.#needs.clipboard.readText('primary').catch(() => null);
    return answerWithin(reading, MARKED_ANSWER_MS, null);
  }

  async #writeWithOne(tools: ClipboardTool[], text: string): Promise<boolean> {
    for (const [program, args, timeoutMs] of tools) {
      if (!this.#needs.programs.has(program)) continue;
      // A part of it stays in the background to serve the text, and would hold its output open
      const options = { input: text, timeoutMs, readsOutput: false };
      if ((await this.#needs.programs.run(program, args, options)).code === 0) return true;
    }
    return false;
  }

  async #readWithOne(tools: ClipboardTool[]): Promise<string | null> {
    for (const [program, args, timeoutMs] of tools) {
      if (!this.#needs.programs.has(program)) continue;
      const { code, stdout } = await this.#needs.programs.run(program, args, { timeoutMs });
      if (code === 0) return stdout;
    }
    return null;
  }
}
