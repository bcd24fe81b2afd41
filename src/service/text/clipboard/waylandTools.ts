import { type ClipboardContent, formsWorthKeeping, secrecyOf } from '../../../shared/clipboardForms.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

const TIMEOUT_MS = { marked: 500, content: 3000 } as const;
const TEXT = 'text/plain';

/** The clipboard of Wayland's own programs, through `wl-copy` and `wl-paste`. */
export class WaylandTools {
  readonly #programs: Pick<OutsidePrograms, 'run' | 'commandExists'>;

  constructor(programs: Pick<OutsidePrograms, 'run' | 'commandExists'>) {
    this.#programs = programs;
  }

  get installed(): boolean {
    return this.#programs.commandExists('wl-copy') && this.#programs.commandExists('wl-paste');
  }

  copy(value: string | Uint8Array, type: string): Promise<void> {
    return this.#serve(value, '--type', type);
  }

  /** As if it had been marked with the mouse. */
  async mark(text: string): Promise<void> {
    await (text ? this.#serve(text, '--primary', '--type', TEXT) : this.#serve('', '--primary', '--clear'));
  }

  /** Null where nothing is marked. */
  async readMarked(): Promise<string | null> {
    const options = { timeoutMs: TIMEOUT_MS.marked };
    const { code, stdout } = await this.#programs.run('wl-paste', ['--primary', '--no-newline'], options);
    return code === 0 ? stdout : null;
  }

  async readText(): Promise<string> {
    const { code, stdout } = await this.#paste(['--no-newline', '--type', 'text']);
    return code === 0 ? stdout : '';
  }

  async read(): Promise<ClipboardContent> {
    const { code, stdout } = await this.#paste(['--list-types']);
    const offered = code === 0 ? stdout.trim().split('\n') : [];
    const readForm = async (name: string) => [name, await this.#readValue(name)] as const;
    const [text, ...read] = await Promise.all([
      offered.some((name) => name.startsWith(TEXT)) ? this.readText() : '',
      ...formsWorthKeeping(offered).map(readForm),
    ]);
    const forms = read.flatMap(([name, value]) => (value ? [[name, value] as const] : []));
    return {
      ...(text && { text }),
      ...(forms.length > 0 && { forms: Object.fromEntries(forms) }),
      ...secrecyOf(offered),
    };
  }

  async #readValue(type: string): Promise<Buffer | null> {
    const { code, stdout } = await this.#paste(['--no-newline', '--type', type], 'latin1');
    return code === 0 ? Buffer.from(stdout, 'latin1') : null;
  }

  /** A text never stands among the arguments, which every user of the machine can read. */
  async #serve(input: string | Uint8Array, ...args: string[]): Promise<void> {
    // A part of it stays in the background for those who paste, and would hold its output open
    const options = { input, timeoutMs: TIMEOUT_MS.content, readsOutput: false };
    const { code } = await this.#programs.run('wl-copy', args, options);
    if (code !== 0) throw new Error(`wl-copy ended with ${code}`);
  }

  /** A busy desktop may miss the first question. Taken for an empty clipboard, its silence would cost the user his. */
  async #paste(args: readonly string[], encoding: 'latin1' | 'utf8' = 'utf8') {
    const ask = () => this.#programs.run('wl-paste', args, { timeoutMs: TIMEOUT_MS.content, encoding });
    const first = await ask();
    const outcome = first.ended === 'timeout' ? await ask() : first;
    if (outcome.ended === 'timeout') throw new Error('The desktop does not hand out the clipboard');
    return outcome;
  }
}
