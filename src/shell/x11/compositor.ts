import { EventEmitter } from 'node:events';
import { reply, type XServer } from './server.ts';

const ANY_CHANGE = 1 | 2 | 4;

/** Shows see-through windows as such. Many desktops stop it for a game, and it may crash. */
export class Compositor extends EventEmitter<{ changed: [] }> {
  readonly #server: XServer;
  #runs = false;
  /** What the desktop has told already, which the display server will repeat. */
  #told: boolean | null = null;

  private constructor(server: XServer) {
    super();
    this.#server = server;
  }

  static async find(server: XServer): Promise<Compositor> {
    const compositor = new Compositor(server);
    const { _NET_WM_CM_S0: name } = server.atoms;
    const fixes = await server.extension('fixes');
    fixes.SelectSelectionInput(server.root, name, ANY_CHANGE);
    server.listen('SelectionNotify', ({ selection }) => {
      if (selection !== name) return;
      void compositor.#look().then((runs) => {
        const isKnown = compositor.#told === runs;
        compositor.#told = null;
        if (!isKnown) compositor.emit('changed');
      });
    });
    await compositor.#look();
    return compositor;
  }

  get runs(): boolean {
    return this.#runs;
  }

  /** From the desktop itself. */
  hear(runs: boolean): void {
    if (runs === this.#runs) return;
    this.#runs = runs;
    this.#told = runs;
    this.emit('changed');
  }

  async #look(): Promise<boolean> {
    const { x, atoms } = this.#server;
    const nobody = 0;
    const owner = await reply<number>((done) => x.GetSelectionOwner(atoms._NET_WM_CM_S0, done));
    this.#runs = owner !== nobody;
    return this.#runs;
  }
}
