import type { Clipboard, ClipboardContent, Selection } from '../index.ts';
import { SelectionOwner } from './selectionOwner.ts';
import { SelectionReader } from './selectionReader.ts';
import { reply, type XServer } from './server.ts';

/** Under which names programs offer and ask for each form, the best first. */
const TARGETS = {
  text: ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain', 'STRING'],
  html: ['text/html'],
  rtf: ['text/rtf', 'application/rtf'],
  image: ['image/png'],
} as const satisfies Record<keyof ClipboardContent, readonly string[]>;
type Form = keyof typeof TARGETS;

export class X11Clipboard implements Clipboard {
  readonly #server: XServer;
  readonly #reader: SelectionReader;
  readonly #owner: SelectionOwner;

  constructor(server: XServer) {
    this.#server = server;
    this.#reader = new SelectionReader(server);
    this.#owner = new SelectionOwner(server);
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
    return (await this.#readText(from, await this.#targets(from))) ?? '';
  }

  async read(from: Selection = 'clipboard'): Promise<ClipboardContent> {
    const offered = await this.#targets(from);
    const text = await this.#readText(from, offered);
    const html = await this.#read('html', from, offered);
    const rtf = await this.#read('rtf', from, offered);
    const image = await this.#read('image', from, offered);
    return {
      ...(text !== null && { text }),
      ...(html && { html: html.value.toString() }),
      ...(rtf && { rtf: rtf.value.toString() }),
      ...(image && { image: image.value }),
    };
  }

  async write(content: ClipboardContent, to: Selection = 'clipboard'): Promise<void> {
    const offered = new Map<number, Buffer>();
    for (const form of Object.keys(TARGETS) as Form[]) {
      const value = content[form];
      if (value === undefined) continue;
      for (const target of TARGETS[form]) offered.set(await this.#server.atom(target), encode(value, target));
    }
    await this.#owner.take(this.#selection(to), offered);
  }

  async clear(of: Selection = 'clipboard'): Promise<void> {
    const nobody = 0;
    this.#server.x.SetSelectionOwner(nobody, this.#selection(of));
    await this.#server.sync();
  }

  async #readText(from: Selection, offered: readonly string[]): Promise<string | null> {
    const found = await this.#read('text', from, offered);
    return found ? found.value.toString(encodingOf(found.target)) : null;
  }

  async #read(form: Form, from: Selection, offered: readonly string[]) {
    const target = TARGETS[form].find((name) => offered.includes(name));
    if (!target) return null;
    const value = await this.#reader.read(this.#selection(from), await this.#server.atom(target));
    return value && { target, value };
  }

  async #targets(from: Selection): Promise<string[]> {
    const atoms = await this.#reader.read(this.#selection(from), this.#server.atoms.TARGETS);
    const count = Math.floor((atoms?.length ?? 0) / 4);
    return Promise.all(
      Array.from({ length: count }, (_, index) =>
        reply<string>((done) => this.#server.x.GetAtomName(atoms?.readUInt32LE(index * 4) ?? 0, done)),
      ),
    );
  }

  #selection(name: Selection): number {
    return this.#server.atoms[name === 'clipboard' ? 'CLIPBOARD' : 'PRIMARY'];
  }
}

/** The one old form that is not UTF-8. */
const encodingOf = (target: string) => (target === 'STRING' ? 'latin1' : 'utf8');

const encode = (value: string | Uint8Array, target: string): Buffer =>
  typeof value === 'string' ? Buffer.from(value, encodingOf(target)) : Buffer.from(value);
