import { EventEmitter } from 'node:events';
import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { eventMask, type XServer } from './server.ts';

/** Tells in which full-screen window the user works. */
export class FullScreen extends EventEmitter<{ changed: [] }> {
  readonly #server: XServer;
  readonly #isOurs: (window: number) => boolean;
  readonly #looks = new SerialQueue();
  #active = 0;
  #window = 0;

  constructor(server: XServer, isOurs: (window: number) => boolean) {
    super();
    this.#server = server;
    this.#isOurs = isOurs;
    const { _NET_ACTIVE_WINDOW, _NET_WM_STATE } = server.atoms;
    server.watchRoot(eventMask.PropertyChange);
    server.listen('PropertyNotify', ({ wid, atom }) => {
      const isNews = wid === server.root ? atom === _NET_ACTIVE_WINDOW : atom === _NET_WM_STATE;
      if (isNews && (wid === server.root || wid === this.#active)) void this.#looks.run(() => this.#look());
    });
    void this.#looks.run(() => this.#look());
  }

  /** Zero when there is none. */
  get window(): number {
    return this.#window;
  }

  async #look(): Promise<void> {
    const { x, root, atoms } = this.#server;
    const [active = 0] = await this.#server.numbers(root, '_NET_ACTIVE_WINDOW');
    // Ours report already, and more than this
    if (active && active !== this.#active && !this.#isOurs(active))
      x.ChangeWindowAttributes(active, { eventMask: eventMask.PropertyChange });
    this.#active = active;
    const states = active ? await this.#server.numbers(active, '_NET_WM_STATE') : [];
    const window = states.includes(atoms._NET_WM_STATE_FULLSCREEN) ? active : 0;
    if (window === this.#window) return;
    this.#window = window;
    this.emit('changed');
  }
}
