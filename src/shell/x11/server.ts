/// <reference path="./x11.d.ts" />
import x11, {
  type Display,
  type Done,
  type Extensions,
  type ShapeExtension,
  type XClient,
  type XEvents,
} from 'x11';
import { type RetryOptions, withRetry } from '../../shared/async/withRetry.ts';
import { fieldsOf } from '../../shared/looseJson.ts';
import type { Rect } from '../index.ts';
import { ATOM_NAMES, type AtomName } from './atoms.ts';

const SHAPES = { outline: 0, input: 2 } as const;

export const eventMask = x11.eventMask;
/** In place of a workspace's number. */
export const EVERY_WORKSPACE = 0xffffffff;

/** Sway starts its display server for the first program that wants one, and lets few others wait until that runs. */
const WHILE_OTHERS_WAIT: RetryOptions = {
  maxRetries: 300,
  initialDelay: 100,
  backoffMultiplier: 1,
  shouldRetry: (failure) => fieldsOf(fieldsOf(failure).cause).code === 'EAGAIN',
};

const openDisplay = () =>
  new Promise<Display>((resolve, reject) => {
    x11.createClient({ shm: false }, (error, value) => {
      const refusal = `The display ${process.env.DISPLAY} does not answer`;
      if (error) reject(Object.assign(new Error(refusal, { cause: error }), { code: 'NO_DESKTOP' }));
      else resolve(value);
    });
  });

/** Turns one request with a callback into a promise. */
export function reply<Value>(ask: (done: Done<Value>) => void): Promise<Value> {
  return new Promise((resolve, reject) => {
    ask((error, value) => {
      if (error) reject(error);
      else resolve(value);
      return true; // says that the error has been dealt with
    });
  });
}

/** The connection to the display server, shared by everything that touches the desktop. */
export class XServer {
  readonly x: XClient;
  readonly root: number;
  readonly keycodes: { first: number; last: number };
  readonly atoms: Readonly<Record<AtomName, number>>;
  readonly #shape: ShapeExtension;
  readonly #idMask: number;
  #rootMask = 0;

  private constructor(display: Display, atoms: Record<AtomName, number>, shape: ShapeExtension) {
    const [screen] = display.screen;
    if (!screen) throw new Error('The display server has no screen');
    this.x = display.client;
    this.root = screen.root;
    this.keycodes = { first: display.min_keycode, last: display.max_keycode };
    this.atoms = atoms;
    this.#shape = shape;
    this.#idMask = display.resource_mask;
    this.x.setMaxListeners(0);
    this.x.on('error', () => undefined); // windows of other programs vanish at any time
  }

  static async connect(): Promise<XServer> {
    const display = await withRetry(openDisplay, WHILE_OTHERS_WAIT);
    const atoms = await Promise.all(
      ATOM_NAMES.map(async (name) => [
        name,
        await reply<number>((done) => display.client.InternAtom(false, name, done)),
      ]),
    );
    const shape = await reply<ShapeExtension>((done) => display.client.require('shape', done));
    return new XServer(display, Object.fromEntries(atoms) as Record<AtomName, number>, shape);
  }

  stop(): void {
    this.x.terminate();
  }

  extension<Name extends keyof Extensions>(name: Name): Promise<Extensions[Name]> {
    return reply((done) => this.x.require(name, done));
  }

  /** Windows of one connection share the first part of their numbers. */
  connectionOf(window: number): number {
    return (window & ~this.#idMask) >>> 0;
  }

  /** The process that made a window; undefined for one that has gone or comes from another machine. */
  async processOf(window: number): Promise<number | undefined> {
    const resources = await this.extension('res');
    const processId = 2;
    const [client] = await reply<{ value: number[] }[]>((done) =>
      resources.QueryClientIds([{ client: window, mask: processId }], done),
    ).catch(() => []);
    return client?.value[0];
  }

  /** Window managers go on naming one that has gone for a moment. */
  exists(window: number): Promise<boolean> {
    return reply((done) => this.x.GetWindowAttributes(window, done)).then(
      () => true,
      () => false,
    );
  }

  /** For names beyond the fixed ones; the client keeps what it has asked once. */
  atom(name: string): Promise<number> {
    return reply((done) => this.x.InternAtom(false, name, done));
  }

  /** Settles when the server has carried out everything sent so far. */
  async sync(): Promise<void> {
    await reply((done) => this.x.GetInputFocus(done));
  }

  /** Calls back for every event of one kind; answers how to stop that. */
  listen<Name extends keyof XEvents>(name: Name, run: (event: XEvents[Name]) => void): () => void {
    const listener = (event: { name: string }) => {
      if (event.name === name) run(event as unknown as XEvents[Name]);
    };
    this.x.on('event', listener);
    return () => this.x.off('event', listener);
  }

  /** Adds to the events that the root window reports to us; each part of the shell wants its own. */
  watchRoot(mask: number): void {
    this.#rootMask |= mask;
    this.x.ChangeWindowAttributes(this.root, { eventMask: this.#rootMask });
  }

  setNumbers(window: number, property: AtomName, type: AtomName, values: number[]): void {
    this.x.ChangeProperty(0, window, this.atoms[property], this.atoms[type], 32, values);
  }

  /** Numbers of 32 bits, as they lie in the memory. */
  setBytes(window: number, property: AtomName, type: AtomName, bytes: Buffer): void {
    this.x.ChangeProperty(0, window, this.atoms[property], this.atoms[type], 32, bytes);
  }

  setText(window: number, property: AtomName, type: AtomName, text: string): void {
    this.x.ChangeProperty(0, window, this.atoms[property], this.atoms[type], 8, Buffer.from(text));
  }

  /** Empty when the window or its property does not exist. */
  async numbers(window: number, property: AtomName): Promise<number[]> {
    const data = await this.bytes(window, property);
    return Array.from({ length: Math.floor(data.length / 4) }, (_, index) => data.readUInt32LE(index * 4));
  }

  async bytes(window: number, property: AtomName): Promise<Buffer> {
    const wholeProperty = 1 << 20;
    try {
      const value = await reply<{ data: Buffer }>((done) =>
        this.x.GetProperty(0, window, this.atoms[property], 0, 0, wholeProperty, done),
      );
      return value.data;
    } catch {
      return Buffer.alloc(0);
    }
  }

  /** Cuts what exists of a window (`outline`), or what takes the pointer (`input`). Null is the whole window. */
  cut(window: number, part: keyof typeof SHAPES, region: readonly Rect[] | null): void {
    const replace = 0;
    if (region) {
      const rectangles = region.map(({ x, y, width, height }) => [x, y, width, height]);
      this.#shape.Rectangles(replace, SHAPES[part], window, 0, 0, rectangles);
    } else {
      const none = 0;
      this.#shape.Mask(replace, SHAPES[part], window, 0, 0, none);
    }
  }

  /** Takes a window from the screen, and from the window manager's care, which may overlook the one without the other. */
  withdraw(window: number): void {
    this.x.UnmapWindow(window);
    this.x.SendEvent(this.root, 0, eventMask.SubstructureRedirect | eventMask.SubstructureNotify, {
      name: 'UnmapNotify',
      event: this.root,
      wid: window,
      fromConfigure: false,
    });
  }

  /** Asks the window manager to do something with a window. */
  tell(window: number, message: AtomName, data: number[]): void {
    this.x.SendClientMessage(this.root, window, this.atoms[message], 32, data);
  }

  /** By the server's clock, which stamps each change of a window. This one's must be listened to. */
  now(window: number): Promise<number> {
    return new Promise((resolve) => {
      const stop = this.listen('PropertyNotify', ({ wid, time }) => {
        if (wid !== window) return;
        stop();
        resolve(time);
      });
      this.x.ChangeProperty(0, window, this.atoms.CLIPBOARD, this.atoms.STRING, 8, Buffer.alloc(0));
    });
  }
}
