import type { KeyEvent } from 'x11';
import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { type Modifier, parseAccelerator } from '../accelerator.ts';
import type { Shortcuts } from '../index.ts';
import { Keyboard } from './keyboard.ts';
import { reply, type XServer } from './server.ts';

const MASKS: Readonly<Record<Modifier, number>> = { Shift: 1, Control: 4, Alt: 8, Super: 64, AltGr: 128 };
const ALL_MODIFIERS = Object.values(MASKS).reduce((all, mask) => all | mask, 0);
/** Caps Lock and Num Lock, alone and together: to the server each of them makes another combination. */
const LOCKS = [0, 2, 16, 18];

/** One combination of keys that is ours, or is about to be. */
interface Shortcut {
  keysym: number;
  modifiers: number;
  /** Where the present keyboard layout has the key; null while the server has not given it to us. */
  keycode: number | null;
  down(): void;
  up: (() => void) | undefined;
}

/** Global keys: whichever program has the focus, the server hands these to us. */
export class X11Shortcuts implements Shortcuts {
  readonly #server: XServer;
  readonly #keyboard: Keyboard;
  readonly #queue = new SerialQueue();
  readonly #shortcuts = new Map<string, Shortcut>();
  readonly #pressed = new Map<number, Shortcut>();
  /** When keys were released of which it isn't known yet whether they only repeat. */
  readonly #releases = new Map<number, number>();

  constructor(server: XServer) {
    this.#server = server;
    this.#keyboard = new Keyboard(server);
    void this.#queue.run(() => this.#keyboard.readLayout());
    server.listen('MappingNotify', () => void this.#queue.run(() => this.#followLayout()));
    server.listen('KeyPress', (event) => this.#press(event));
    server.listen('KeyRelease', (event) => void this.#release(event));
  }

  async register(accelerator: string, down: () => void, up?: () => void): Promise<boolean> {
    const combination = combinationOf(accelerator);
    if (!combination || this.#shortcuts.has(combination.name)) return false;
    const { name, keysym, modifiers } = combination;
    const shortcut: Shortcut = { keysym, modifiers, keycode: null, down, up };
    this.#shortcuts.set(name, shortcut);
    await this.#queue.run(() => this.#grab(shortcut));
    const isOurs = shortcut.keycode !== null;
    if (!isOurs && this.#isWanted(shortcut)) this.#shortcuts.delete(name);
    return isOurs;
  }

  unregister(accelerator: string): void {
    const name = combinationOf(accelerator)?.name ?? '';
    const shortcut = this.#shortcuts.get(name);
    if (shortcut && this.#shortcuts.delete(name)) this.#letGo(shortcut);
  }

  unregisterAll(): void {
    for (const shortcut of this.#shortcuts.values()) this.#letGo(shortcut);
    this.#shortcuts.clear();
  }

  isRegistered(accelerator: string): boolean {
    const shortcut = this.#shortcuts.get(combinationOf(accelerator)?.name ?? '');
    return shortcut !== undefined && shortcut.keycode !== null;
  }

  /**
   * The server refuses what another program holds; then none of the variants may stay with us. Nor may a shortcut that
   * was unregistered while the server was asked.
   */
  async #grab(shortcut: Shortcut): Promise<void> {
    const { x, root } = this.#server;
    const keycode = this.#keyboard.keycodeOf(shortcut.keysym);
    if (keycode === undefined) return;
    const asynchronous = 1;
    const taken = await Promise.allSettled(
      LOCKS.map((lock) =>
        reply<void>((done) =>
          x.GrabKey(root, 0, shortcut.modifiers | lock, keycode, asynchronous, asynchronous, done),
        ),
      ),
    );
    shortcut.keycode = keycode;
    const isRefused = taken.some(({ status }) => status === 'rejected');
    if (isRefused || !this.#isWanted(shortcut)) this.#letGo(shortcut);
  }

  #isWanted(shortcut: Shortcut): boolean {
    return [...this.#shortcuts.values()].includes(shortcut);
  }

  #letGo(shortcut: Shortcut): void {
    const { keycode, modifiers } = shortcut;
    if (keycode === null) return;
    for (const lock of LOCKS) this.#server.x.UngrabKey(this.#server.root, keycode, modifiers | lock);
    shortcut.keycode = null;
  }

  /** A held key repeats, each time with a release and a press of the same moment: only its first press counts. */
  #press({ keycode, buttons, time }: KeyEvent): void {
    const releasedAt = this.#releases.get(keycode);
    this.#releases.delete(keycode);
    // A busy server may not have told yet whether the key is still down, and this press is another one
    if (releasedAt !== undefined && releasedAt !== time) this.#end(keycode);
    if (this.#pressed.has(keycode)) return;
    const shortcut = [...this.#shortcuts.values()].find(
      (one) => one.keycode === keycode && one.modifiers === (buttons & ALL_MODIFIERS),
    );
    if (!shortcut) return;
    this.#pressed.set(keycode, shortcut);
    shortcut.down();
  }

  async #release({ keycode, time }: KeyEvent): Promise<void> {
    if (!this.#pressed.has(keycode)) return;
    this.#releases.set(keycode, time);
    const isDown = await this.#keyboard.isDown(keycode);
    if (isDown || this.#releases.get(keycode) !== time) return;
    this.#releases.delete(keycode);
    this.#end(keycode);
  }

  #end(keycode: number): void {
    const shortcut = this.#pressed.get(keycode);
    this.#pressed.delete(keycode);
    shortcut?.up?.();
  }

  /**
   * Another keyboard layout has the same symbols on other keys. Where it has no such symbol, the old key stays: a program
   * that types brings a layout of its own for that moment, and one of another script has no Latin letters.
   */
  async #followLayout(): Promise<void> {
    await this.#keyboard.readLayout();
    for (const shortcut of this.#shortcuts.values()) {
      const keycode = this.#keyboard.keycodeOf(shortcut.keysym);
      if (keycode === undefined || keycode === shortcut.keycode) continue;
      this.#letGo(shortcut);
      await this.#grab(shortcut);
    }
  }
}

/** One name for all spellings of a combination. */
function combinationOf(accelerator: string) {
  const parsed = parseAccelerator(accelerator);
  if (!parsed) return null;
  const modifiers = [...parsed.modifiers].reduce((mask, modifier) => mask | MASKS[modifier], 0);
  return { name: `${modifiers}:${parsed.keysym}`, keysym: parsed.keysym, modifiers };
}
