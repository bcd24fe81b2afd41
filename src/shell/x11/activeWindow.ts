import { EventEmitter } from 'node:events';
import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { eventMask, type XServer } from './server.ts';

/** The window in which the user works, ours or another program's. */
export class ActiveWindow extends EventEmitter<{ 'full-screen': [] }> {
  readonly #server: XServer;
  readonly #browserPid: number;
  readonly #looks = new SerialQueue();
  #active = 0;
  #lastForeign = 0;
  #fullScreen = 0;

  constructor(server: XServer, browserPid: number) {
    super();
    this.#server = server;
    this.#browserPid = browserPid;
    const { _NET_ACTIVE_WINDOW, _NET_WM_STATE } = server.atoms;
    server.watchRoot(eventMask.PropertyChange);
    server.listen('PropertyNotify', ({ wid, atom }) => {
      const isOther = wid === server.root && atom === _NET_ACTIVE_WINDOW;
      const isChanged = wid === this.#active && atom === _NET_WM_STATE;
      if (isOther || isChanged) void this.#looks.run(() => this.#look());
    });
    void this.#looks.run(() => this.#look());
  }

  /** Its id while it fills the screen, else zero. */
  get fullScreen(): number {
    return this.#fullScreen;
  }

  /** Gives the focus to the program that had it last before ours. */
  giveFocusBack(): void {
    const fromPager = 2;
    const toWhereverThePointerIs = 1;
    if (this.#lastForeign) this.#server.tell(this.#lastForeign, '_NET_ACTIVE_WINDOW', [fromPager, 0, 0]);
    else this.#server.x.SetInputFocus(toWhereverThePointerIs, toWhereverThePointerIs);
  }

  async #look(): Promise<void> {
    const { x, root, atoms } = this.#server;
    const [active = 0] = await this.#server.numbers(root, '_NET_ACTIVE_WINDOW');
    if (active && active !== this.#active && !(await this.#isOurs(active))) {
      this.#lastForeign = active;
      // Ours report already, and more than this
      x.ChangeWindowAttributes(active, { eventMask: eventMask.PropertyChange });
    }
    this.#active = active;
    const states = active ? await this.#server.numbers(active, '_NET_WM_STATE') : [];
    const fullScreen = states.includes(atoms._NET_WM_STATE_FULLSCREEN) ? active : 0;
    if (fullScreen === this.#fullScreen) return;
    this.#fullScreen = fullScreen;
    this.emit('full-screen');
  }

  /** A new window can be in front for a moment before anybody but the browser knows of it. */
  async #isOurs(window: number): Promise<boolean> {
    return (await this.#server.processOf(window)) === this.#browserPid;
  }
}
