import type { Clipboard, ClipboardContent, Selection } from '../index.ts';
import { ClipboardVisitors } from './clipboardVisitors.ts';
import { SelectionOwner } from './selectionOwner.ts';
import { SelectionReader } from './selectionReader.ts';
import { reply, type XServer } from './server.ts';

/** Under which names programs offer and ask for each form, the best first. */
const TARGETS = {
  text: ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain', 'STRING'],
  html: ['text/html'],
  rtf: ['text/rtf', 'application/rtf'],
  files: ['text/uri-list'],
  gnomeFiles: ['x-special/gnome-copied-files'],
  kdeCutMark: ['application/x-kde-cutselection'],
  kdeSecretMark: ['x-kde-passwordManagerHint'],
} as const satisfies { [Form in keyof ClipboardContent]: readonly string[] };
const FORMS = Object.keys(TARGETS) as Array<keyof typeof TARGETS>;

const PNG = 'image/png';
const pictureAmong = (offered: readonly string[]) =>
  offered.includes(PNG) ? [PNG] : offered.filter((name) => name.startsWith('image/'));

export class X11Clipboard implements Clipboard {
  readonly #server: XServer;
  readonly #reader: SelectionReader;
  readonly #owner: SelectionOwner;
  readonly #visitors: ClipboardVisitors;

  constructor(server: XServer) {
    this.#server = server;
    this.#reader = new SelectionReader(server);
    this.#owner = new SelectionOwner(server);
    this.#visitors = new ClipboardVisitors(server, this.#owner);
  }

  async formats(from: Selection = 'clipboard'): Promise<string[]> {
    const names = await this.#targets(from);
    const types = names.map((name) => {
      if ((TARGETS.text as readonly string[]).includes(name)) return 'text/plain';
      return name.includes('/') ? name : null;
    });
    return [...new Set(types)].filter((type) => type !== null);
  }

  async readText(from: Selection = 'clipboard'): Promise<string> {
    return (await this.#readForm('text', from, await this.#targets(from))) ?? '';
  }

  async read(from: Selection = 'clipboard'): Promise<ClipboardContent> {
    const offered = await this.#targets(from);
    const content: ClipboardContent = {};
    for (const form of FORMS) {
      const value = await this.#readForm(form, from, offered);
      if (value !== null) content[form] = value;
    }
    const image = await this.#read(pictureAmong(offered), from, offered);
    return {
      ...content,
      ...(image && { image: image.value }),
      ...(image && image.target !== PNG && { imageType: image.target }),
    };
  }

  async write(content: ClipboardContent, to: Selection = 'clipboard'): Promise<void> {
    const offered = new Map<number, Buffer>();
    for (const form of FORMS) {
      const value = content[form];
      if (value === undefined) continue;
      for (const target of TARGETS[form]) {
        offered.set(await this.#server.atom(target), Buffer.from(value, encodingOf(target)));
      }
    }
    const { image, imageType = PNG } = content;
    if (image) offered.set(await this.#server.atom(imageType), Buffer.from(image));
    if (to === 'clipboard') this.#visitors.forget();
    await this.#owner.take(this.#selection(to), offered);
  }

  async clear(of: Selection = 'clipboard'): Promise<void> {
    const nobody = 0;
    this.#server.x.SetSelectionOwner(nobody, this.#selection(of));
    await this.#server.sync();
  }

  untilFetched(limitMs: number): Promise<void> {
    return this.#visitors.untilFetched(limitMs);
  }

  wasTakenBy(nativeId: number): Promise<boolean> {
    return this.#visitors.wasTakenBy(nativeId);
  }

  async #readForm(
    form: keyof typeof TARGETS,
    from: Selection,
    offered: readonly string[],
  ): Promise<string | null> {
    const found = await this.#read(TARGETS[form], from, offered);
    return found ? found.value.toString(encodingOf(found.target)) : null;
  }

  async #read(wanted: readonly string[], from: Selection, offered: readonly string[]) {
    const target = wanted.find((name) => offered.includes(name));
    if (!target) return null;
    const [selection, atom] = [this.#selection(from), await this.#server.atom(target)];
    const own = await this.#owner.held(selection);
    const value = own ? own.get(atom) : await this.#reader.read(selection, atom);
    return value ? { target, value } : null;
  }

  async #targets(from: Selection): Promise<string[]> {
    const selection = this.#selection(from);
    // A busy machine could not ask itself within the time that other programs get to answer
    const own = await this.#owner.held(selection);
    const targets = own ? [...own.keys()] : await this.#offeredByOthers(selection);
    return Promise.all(
      targets.map((atom) => reply<string>((done) => this.#server.x.GetAtomName(atom, done))),
    );
  }

  async #offeredByOthers(selection: number): Promise<number[]> {
    const atoms = await this.#reader.read(selection, this.#server.atoms.TARGETS);
    const count = Math.floor((atoms?.length ?? 0) / 4);
    return Array.from({ length: count }, (_, index) => atoms?.readUInt32LE(index * 4) ?? 0);
  }

  #selection(name: Selection): number {
    return this.#server.atoms[name === 'clipboard' ? 'CLIPBOARD' : 'PRIMARY'];
  }
}

/** The one old form that is not UTF-8. */
const encodingOf = (target: string) => (target === 'STRING' ? 'latin1' : 'utf8');
