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
        const keysym = row[level];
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
