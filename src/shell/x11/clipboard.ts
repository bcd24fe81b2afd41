import {
  allForms,
  type ClipboardContent,
  formsWorthKeeping,
  lentContent,
  secrecyOf,
  TEXT_FORMS,
  textEncodingOf,
} from '../../shared/clipboardForms.ts';
import type { Clipboard, ClipboardVisitor, Selection } from '../index.ts';
import { ClipboardVisitors } from './clipboardVisitors.ts';
import { type Content, SelectionOwner } from './selectionOwner.ts';
import { SelectionReader } from './selectionReader.ts';
import { reply, type XServer } from './server.ts';
import { untilAnswered } from './untilAnswered.ts';

/** After that no further form is begun, as the user waits for his text. */
const READING_MS = 1500;

/** What whoever holds a selection offers there, by name. */
interface Offer {
  names: readonly string[];
  read(name: string): Promise<Buffer | null | undefined>;
}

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
    const { names } = await this.#offer(from);
    const types = names.map((name) => {
      if (TEXT_FORMS.includes(name)) return 'text/plain';
      return name.includes('/') ? name : null;
    });
    return [...new Set(types)].filter((type) => type !== null);
  }

  async readText(from: Selection = 'clipboard'): Promise<string> {
    return (await readText(await this.#offer(from))) ?? '';
  }

  async read(from: Selection = 'clipboard'): Promise<ClipboardContent> {
    const end = Date.now() + READING_MS;
    const isLate = () => Date.now() > end;
    // Taken for an empty clipboard, the silence of a busy program would cost the user his
    const first = await this.#offer(from);
    const isSilent = first.names.length === 0 && (await this.#ownerOf(from)) !== 0;
    const offer = isSilent ? await this.#offer(from) : first;
    const text = (await readText(offer)) ?? (await readText(offer));
    const forms: Record<string, Uint8Array> = {};
    for (const name of formsWorthKeeping(offer.names)) {
      const hasSome = text !== null || Object.keys(forms).length > 0;
      if (hasSome && isLate()) break;
      const value = (await offer.read(name)) ?? (hasSome || isLate() ? null : await offer.read(name));
      if (value) forms[name] = value;
    }
    return {
      ...(text !== null && { text }),
      ...(Object.keys(forms).length > 0 && { forms }),
      ...secrecyOf(offer.names),
    };
  }

  async write(content: ClipboardContent, to: Selection = 'clipboard'): Promise<void> {
    if (to === 'clipboard') this.#visitors.forget();
    await this.#owner.take(this.#selection(to), await this.#formsOf(content));
  }

  moment(): Promise<number> {
    return this.#owner.now();
  }

  async lend(text: string, before: ClipboardContent, since?: number): Promise<boolean> {
    const known = await this.#formsOf(before);
    const offered = await this.#formsOf(lentContent(text));
    this.#visitors.forget();
    // A history that gets nothing puts its own last text back, and that would be pasted
    const forHistories = known.size > 0 ? known : undefined;
    const selection = this.#selection('clipboard');
    const wasOurs = (await this.#owner.held(selection)) !== undefined;
    await this.#owner.take(selection, offered, { forHistories, since });
    return !wasOurs && known.size > 0;
  }

  async clear(of: Selection = 'clipboard'): Promise<void> {
    const nobody = 0;
    this.#server.x.SetSelectionOwner(nobody, this.#selection(of));
    await this.#server.sync();
  }

  async isAbandoned(): Promise<boolean> {
    return (await this.#ownerOf('clipboard')) === 0;
  }

  async isOurs(): Promise<boolean> {
    return (await this.#owner.held(this.#selection('clipboard'))) !== undefined;
  }

  onFetched(run: (visitor: Promise<ClipboardVisitor | null>) => void): void {
    this.#visitors.on('fetched', run);
  }

  untilNoticed(selection: Selection, limitMs: number): Promise<void> {
    return this.#visitors.untilNoticed(this.#selection(selection), limitMs);
  }

  untilRead(limitMs: number, busyMs?: number): Promise<boolean> {
    return this.#visitors.untilRead(limitMs, busyMs);
  }

  processOf(nativeId: number): Promise<number | undefined> {
    return this.#server.processOf(nativeId);
  }

  wasTakenBy(nativeId: number): Promise<boolean> {
    return this.#visitors.wasTakenBy(nativeId);
  }

  untilAnswered(nativeId: number, limitMs: number): Promise<void> {
    return untilAnswered(this.#server, nativeId, limitMs);
  }

  async readMarkedIn(nativeId: number): Promise<string | null> {
    const owner = await this.#ownerOf('primary');
    const [marker, named] = await Promise.all(
      [owner, nativeId].map((window) => this.#server.processOf(window)),
    );
    if (marker === undefined || marker !== named) return null;
    return (await this.read('primary')).text ?? null;
  }

  async #formsOf(content: ClipboardContent): Promise<Content> {
    const offered = new Map<number, Buffer>();
    for (const [name, bytes] of allForms(content))
      offered.set(await this.#server.atom(name), Buffer.from(bytes));
    return offered;
  }

  async #offer(from: Selection): Promise<Offer> {
    const selection = this.#selection(from);
    // A busy machine could not ask itself within the time that other programs get to answer
    const own = await this.#owner.held(selection);
    const atoms = own ? [...own.keys()] : await this.#offeredByOthers(selection);
    const nameOf = (atom: number) => reply<string>((done) => this.#server.x.GetAtomName(atom, done));
    return {
      names: await Promise.all(atoms.map(nameOf)),
      read: async (name) => {
        const atom = await this.#server.atom(name);
        return own ? own.get(atom) : this.#reader.read(selection, atom);
      },
    };
  }

  async #offeredByOthers(selection: number): Promise<number[]> {
    const atoms = await this.#reader.read(selection, this.#server.atoms.TARGETS);
    const count = Math.floor((atoms?.length ?? 0) / 4);
    return Array.from({ length: count }, (_, index) => atoms?.readUInt32LE(index * 4) ?? 0);
  }

  #ownerOf(name: Selection): Promise<number> {
    return reply((done) => this.#server.x.GetSelectionOwner(this.#selection(name), done));
  }

  #selection(name: Selection): number {
    return this.#server.atoms[name === 'clipboard' ? 'CLIPBOARD' : 'PRIMARY'];
  }
}

async function readText({ names, read }: Offer): Promise<string | null> {
  const name = TEXT_FORMS.find((form) => names.includes(form));
  const value = name && (await read(name));
  return value ? value.toString(textEncodingOf(name)) : null;
}
