import { EventEmitter } from 'node:events';
import { reply, type XServer } from './server.ts';

const ANY_CHANGE = 1 | 2 | 4;

/** Shows see-through windows as such. Many desktops stop it for a game, and it may crash. */
export class Compositor extends EventEmitter<{ changed: [] }> {
  readonly #server: XServer;
  #runs = false;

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
      if (selection === name) void compositor.#look().then(() => compositor.emit('changed'));
    });
    await compositor.#look();
    return compositor;
  }

  get runs(): boolean {
    return this.#runs;
  }

  async #look(): Promise<void> {
    const { x, atoms } = this.#server;
    const nobody = 0;
    const owner = await reply<number>((done) => x.GetSelectionOwner(atoms._NET_WM_CM_S0, done));
    this.#runs = owner !== nobody;
  }
}
