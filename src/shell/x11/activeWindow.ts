import { EventEmitter } from 'node:events';
import { SerialQueue } from '../../shared/async/serialQueue.ts';
import type { AtomName } from './atoms.ts';
import { EVERY_WORKSPACE, eventMask, type XServer } from './server.ts';

const NONE = 0;
const FROM_PAGER = 2;
const INPUT_ONLY = 2;
const NORMAL = 1;

/** The window in which the user works, ours or another program's. */
export class ActiveWindow extends EventEmitter<{ 'full-screen': [] }> {
  readonly #server: XServer;
  readonly #browserPid: number;
  readonly #looks = new SerialQueue();
  #active = 0;
  /** The one before it, which may be another one of ours. */
  #before = 0;
  #lastForeign = 0;
  #fullScreen = 0;
  /** Has the focus while no other program is there to take it. */
  #nobody = NONE;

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

  /** Gives the focus to the window that had it before this one, or else to the topmost one of another program. */
  async giveFocusBack(from: number): Promise<void> {
    await this.#looks.run(() => this.#look());
    // A busy window manager may not have told yet that this one has the focus
    const before = this.#active === from ? this.#before : this.#active;
    const windows = await this.#server.numbers(this.#server.root, '_NET_CLIENT_LIST_STACKING');
    // A dialog that its program has hidden is still there, but would leave the focus where it is
    const isShown = (window: number) => windows.length === 0 || windows.includes(window);
    for (const window of [...windows, this.#lastForeign, before].reverse()) {
      if (window === from || !isShown(window) || !(await this.#takesFocus(window, before))) continue;
      return this.#server.tell(window, '_NET_ACTIVE_WINDOW', [FROM_PAGER, 0, 0]);
    }
    this.#focusNobody();
  }

  async #takesFocus(window: number, before: number): Promise<boolean> {
    const { atoms } = this.#server;
    const read = (property: AtomName) => this.#server.numbers(window, property);
    const [exists, states, types, [own = EVERY_WORKSPACE], [present], mayHaveIt] = await Promise.all([
      this.#server.exists(window),
      read('_NET_WM_STATE'),
      read('_NET_WM_WINDOW_TYPE'),
      read('_NET_WM_DESKTOP'),
      this.#server.numbers(this.#server.root, '_NET_CURRENT_DESKTOP'),
      this.#isOurs(window).then((isOurs) => !isOurs || (window === before && this.#isWaiting(window))),
    ]);
    const isFurniture = [atoms._NET_WM_WINDOW_TYPE_DESKTOP, atoms._NET_WM_WINDOW_TYPE_DOCK].some((type) =>
      types.includes(type),
    );
    const isHere = present === undefined || own === EVERY_WORKSPACE || own === present;
    return exists && mayHaveIt && !isFurniture && isHere && !states.includes(atoms._NET_WM_STATE_HIDDEN);
  }

  /** Of ours: neither the pill at rest, which takes no keys, nor one that was closed. */
  async #isWaiting(window: number): Promise<boolean> {
    const [[, takesKeys], [state]] = await Promise.all([
      this.#server.numbers(window, 'WM_HINTS'),
      this.#server.numbers(window, 'WM_STATE'),
    ]);
    return takesKeys === 1 && state === NORMAL;
  }

  /** Left where it is, the focus would let the next keys, and the next dictation, fall into our own window. */
  #focusNobody(): void {
    const { x, root } = this.#server;
    if (this.#nobody === NONE) {
      this.#nobody = x.AllocID();
      x.CreateWindow(this.#nobody, root, -1, -1, 1, 1, 0, 0, INPUT_ONLY, 0, { overrideRedirect: true });
      x.MapWindow(this.#nobody);
    }
    x.SetInputFocus(this.#nobody, NONE);
  }

  async #look(): Promise<void> {
    const { x, root, atoms } = this.#server;
    const [active = 0] = await this.#server.numbers(root, '_NET_ACTIVE_WINDOW');
    if (active && active !== this.#active) {
      [this.#before, this.#active] = [this.#active, active];
      if (!(await this.#isOurs(active))) {
        this.#lastForeign = active;
        // Ours report already, and more than this
        x.ChangeWindowAttributes(active, { eventMask: eventMask.PropertyChange });
      }
    }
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
