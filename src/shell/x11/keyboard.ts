import { reply, type XServer } from './server.ts';

/** Which physical key gives which symbol, as the user's layout says. */
export class Keyboard {
  readonly #server: XServer;
  #keycodes = new Map<number, number>();

  constructor(server: XServer) {
    this.#server = server;
  }

  async readLayout(): Promise<void> {
    const { first, last } = this.#server.keycodes;
    const rows = await reply<number[][]>((done) =>
      this.#server.x.GetKeyboardMapping(first, last - first + 1, done),
    );
    const keycodes = new Map<number, number>();
    // a key's plain symbol counts before one that needs Shift
    const levels = Math.max(...rows.map((row) => row.length));
    for (let level = 0; level < levels; level++) {
      rows.forEach((row, index) => {
        const keysym = characterOf(row[level] ?? 0);
        if (keysym && !keycodes.has(keysym)) keycodes.set(keysym, first + index);
      });
    }
    this.#keycodes = keycodes;
  }

  keycodeOf(keysym: number): number | undefined {
    return this.#keycodes.get(keysym);
  }

  async isDown(keycode: number): Promise<boolean> {
    const keys = await reply<Buffer>((done) => this.#server.x.QueryKeymap(done));
    return ((keys[keycode >> 3] ?? 0) & (1 << (keycode & 7))) !== 0;
  }
}

const UNICODE = 0x01000000;

/** Letters like š may have a number from before Unicode: the set of their alphabet and their place in it. */
function characterOf(keysym: number): number {
  if (keysym >= UNICODE && keysym <= UNICODE + 0xffff) return keysym - UNICODE;
  const alphabet = keysym >> 8;
  if (alphabet < 1 || alphabet > 3) return keysym;
  const letter = new TextDecoder(`iso-8859-${alphabet + 1}`).decode(Uint8Array.of(keysym & 0xff));
  return letter.codePointAt(0) ?? keysym;
}
