import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { deferred } from '../../../shared/async/deferred.ts';
import {
  allForms,
  type ClipboardContent,
  formsWorthKeeping,
  secrecyOf,
  TEXT_FORMS,
  textEncodingOf,
} from '../../../shared/clipboardForms.ts';
import type { ClipboardVisitor } from '../../../shell/index.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

/** On a busy machine, and for a large picture. */
const TIMEOUT_MS = 5000;
const NAME = 'linux-clipboard';
/** The helper's word for a desktop that shows its clipboard to no program without a window. */
const NO_DATA_CONTROL = 3;

/** Our own helper. It holds a clipboard in all its forms, also when this process has ended, and reads that of Wayland. */
export class ClipboardHelper {
  readonly #programs: Pick<OutsidePrograms, 'run' | 'follow' | 'helper'>;
  #reachesWayland = true;

  constructor(programs: Pick<OutsidePrograms, 'run' | 'follow' | 'helper'>) {
    this.#programs = programs;
  }

  /** Until the user copies something else. Answers whether it works here. */
  async keep(content: ClipboardContent, { onX11 = false } = {}): Promise<boolean> {
    const program = this.#programs.helper(NAME);
    if (program === null || !(onX11 || this.#reachesWayland)) return false;
    const input = writeForms(content);
    // The part that stays would hold its output open
    const options = { input, timeoutMs: TIMEOUT_MS, readsOutput: false };
    const { code } = await this.#programs.run(program, [onX11 ? '--keep-on-x11' : '--keep'], options);
    this.#reachesWayland &&= code !== NO_DATA_CONTROL;
    return code === 0;
  }

  /**
   * On Wayland, until somebody copies something else or this process ends. Tells who fetches the text. Answers how to learn
   * whether it still stands there, or null where that does not work.
   */
  async lend(
    content: ClipboardContent,
    as: 'copied' | 'marked',
    onFetched: (visitor: ClipboardVisitor) => void,
  ): Promise<(() => boolean) | null> {
    const program = this.#programs.helper(NAME);
    if (program === null || !this.#reachesWayland) return null;
    const isLent = deferred<boolean>();
    let stands = true;
    const onLine = (line: string) => {
      const [, form = '', by, process, name = ''] = /^FETCHED (\S+) (\S+) (\d+) (.*)$/.exec(line) ?? [];
      if (line === 'LENT') isLent.resolve(true);
      if (TEXT_FORMS.includes(form))
        onFetched({ process: Number(process) || undefined, name, isDesktop: by === 'DESKTOP' });
    };
    const mode = as === 'marked' ? '--lend-marked' : '--lend';
    const { ended, stop } = this.#programs.follow(program, [mode], { input: writeForms(content), onLine });
    void ended.then(() => {
      stands = false;
      isLent.resolve(false);
    });
    if (await answerWithin(isLent.promise, TIMEOUT_MS, false)) return () => stands;
    stop();
    return null;
  }

  /** The names of the forms that native programs see. Null where nobody can tell. */
  async offered(): Promise<string[] | null> {
    const program = this.#programs.helper(NAME);
    if (program === null || !this.#reachesWayland) return null;
    const { code, stdout } = await this.#programs.run(program, ['--list'], { timeoutMs: TIMEOUT_MS });
    this.#reachesWayland = code !== NO_DATA_CONTROL;
    return code === 0 ? stdout.split('\n').filter(Boolean) : null;
  }

  /** Of Wayland. Null where that does not work here. */
  async read(): Promise<ClipboardContent | null> {
    const program = this.#programs.helper(NAME);
    const offered = await this.offered();
    if (program === null || offered === null) return null;
    const text = TEXT_FORMS.find((name) => offered.includes(name));
    const names = [...(text ? [text] : []), ...formsWorthKeeping(offered)];
    if (names.length === 0) return {};
    const options = { timeoutMs: TIMEOUT_MS, encoding: 'latin1' } as const;
    const read = await this.#programs.run(program, ['--read', ...names], options);
    if (read.code !== 0) return null;
    const { [text ?? '']: words, ...forms } = parseForms(Buffer.from(read.stdout, 'latin1'));
    // Taken for an empty clipboard, the silence of a busy program would cost the user his
    const isSilent = text ? !words : Object.keys(forms).length === 0;
    if (isSilent) return null;
    return {
      ...(text && words && { text: words.toString(textEncodingOf(text)) }),
      ...(Object.keys(forms).length > 0 && { forms }),
      ...secrecyOf(offered),
    };
  }
}

/** For each form a line with its name, one with its size, and the content itself. */
const writeForms = (content: ClipboardContent): Buffer =>
  Buffer.concat(
    allForms(content).flatMap(([name, bytes]) => [Buffer.from(`${name}\n${bytes.length}\n`), bytes]),
  );
function parseForms(output: Buffer): Record<string, Buffer> {
  const forms: Record<string, Buffer> = {};
  const lineFrom = (start: number) => output.toString('utf8', start, output.indexOf('\n', start));
  for (let at = 0; at < output.length; ) {
    const name = lineFrom(at);
    const size = lineFrom(at + Buffer.byteLength(name) + 1);
    const start = at + Buffer.byteLength(name) + size.length + 2;
    at = start + Number(size);
    // What the user has copied since the forms were listed may lack this one
    if (Number(size) > 0 && at <= output.length) forms[name] = output.subarray(start, at);
  }
  return forms;
}
