import { delay } from '../../shared/async/delay.ts';
import type { DesktopWay } from '../desktops/desktopWay.ts';
import { eventMask, reply, type XServer } from '../x11/server.ts';

const INPUT_OUTPUT = 1;
const UNMAPPED = 0;
/** The focus is in a window that has nothing to do with this one. */
const NONLINEAR = 3;
/** How long after a page's wish for a window of its own the browser may take to make it. */
const POPUP_MS = 1000;
/** A window that has not appeared by then never will by itself. */
const APPEAR_MS = 2000;
const LOOK_AGAIN_MS = 50;

/**
 * Takes each new application window from the browser before its first appearance. The browser maps a window some
 * 45 ms after making it, with a place, a frame and a focus of its own choice; until we have dressed it, the window
 * manager must not care for it and the user must not see it.
 */
export class WindowNursery {
  readonly #server: XServer;
  readonly #browserPid: number;
  /** A window of ours that is never shown. What the browser maps in there, the window manager does not hear of. */
  readonly #cradle: number | undefined;
  /** Who waits for a window, by the name that it will bear. */
  readonly #expected = new Map<string, (window: number) => void>();
  readonly #caught = new Set<number>();
  /** The browser's own connections to the display server. Those of programs that have ended go to others. */
  readonly #connections = new Set<number>();
  readonly #stops: Array<() => void>;
  #popupUntil = 0;

  constructor(server: XServer, browserPid: number, way: Pick<DesktopWay, 'crashesOverTakenWindows'>) {
    this.#server = server;
    this.#browserPid = browserPid;
    if (way.crashesOverTakenWindows) this.#cradle = this.#makeCradle();
    server.watchRoot(eventMask.SubstructureNotify);
    this.#stops = [
      server.listen('CreateNotify', ({ wid, overrideRedirect }) => {
        const ofBrowser = this.#isOfBrowser(wid);
        if (!overrideRedirect && this.#expectsAny()) void this.#catch(wid, ofBrowser);
      }),
      server.listen('MapNotify', ({ wid }) => void this.#deliver(wid)),
    ];
  }

  /** The browser ends the name of a window's class with the last part of its page's address. */
  next(name: string): Promise<number> {
    return new Promise((resolve) => {
      this.#expected.set(name, resolve);
    });
  }

  /** The next window is one that a page asked for. It is closed as soon as it is there, and never seen. */
  expectPopup(): void {
    this.#popupUntil = Date.now() + POPUP_MS;
  }

  stop(): void {
    for (const stop of this.#stops) stop();
  }

  #expectsAny(): boolean {
    return this.#expected.size > 0 || Date.now() < this.#popupUntil;
  }

  async #catch(window: number, ofBrowser: Promise<boolean>): Promise<void> {
    if (!(await ofBrowser)) return;
    this.#caught.add(window);
    this.#server.cut(window, 'outline', []);
    if (this.#cradle) this.#server.x.ReparentWindow(window, this.#cradle, 0, 0);
    else await this.#awaitAppearance(window, await this.#takeFromManager(window));
  }

  #makeCradle(): number {
    const { x, root } = this.#server;
    const cradle = x.AllocID();
    x.CreateWindow(cradle, root, 0, 0, 1, 1, 0, 0, INPUT_OUTPUT, 0, {
      overrideRedirect: true,
      eventMask: eventMask.SubstructureNotify,
    });
    return cradle;
  }

  /** Not once the browser has asked for the window to be mapped, before which it sets this property. */
  async #takeFromManager(window: number): Promise<boolean> {
    const isAskedFor = (await this.#server.numbers(window, '_NET_WM_USER_TIME')).length > 0;
    if (!isAskedFor) this.#server.x.ChangeWindowAttributes(window, { overrideRedirect: true });
    return !isAskedFor;
  }

  /**
   * On a busy machine the browser may have asked for the window to be mapped before it could be ours. The window manager
   * then maps it where we do not hear of it.
   */
  async #awaitAppearance(window: number, isOurs: boolean): Promise<void> {
    const { x } = this.#server;
    for (const end = Date.now() + APPEAR_MS; this.#caught.has(window); await delay(LOOK_AGAIN_MS)) {
      const attributes = await reply<{ mapState: number }>((done) =>
        x.GetWindowAttributes(window, done),
      ).catch(() => null);
      // It has gone again
      if (!attributes) this.#caught.delete(window);
      else if (attributes.mapState !== UNMAPPED) await this.#deliver(window);
      else if (isOurs && Date.now() > end) {
        if (await this.#expectedNameOf(window)) x.MapWindow(window);
        return;
      }
    }
  }

  /** Undefined for a window that nobody waits for. */
  async #expectedNameOf(window: number): Promise<string | undefined> {
    const [className = ''] = (await this.#server.bytes(window, 'WM_CLASS')).toString().split('\0');
    return [...this.#expected.keys()].find((expected) => className.endsWith(expected));
  }

  async #deliver(window: number): Promise<void> {
    if (!this.#caught.delete(window)) return;
    const { x } = this.#server;
    const name = await this.#expectedNameOf(window);
    // The browser believes that it has given it the focus, and would tell nobody that it goes with the window. A screen
    // reader would take it for the one in front, and leave out what others announce
    x.SendEvent(window, 0, 0, { name: 'FocusOut', wid: window, mode: 0, detail: NONLINEAR });
    // It may have got the focus, which only then goes back
    this.#server.withdraw(window);
    if (this.#cradle) x.ReparentWindow(window, this.#server.root, 0, 0);
    else x.ChangeWindowAttributes(window, { overrideRedirect: false });
    if (name) {
      this.#expected.get(name)?.(window);
      this.#expected.delete(name);
    } else if (Date.now() >= this.#popupUntil) {
      // the browser's own, a file dialog for one
      this.#server.cut(window, 'outline', null);
      x.MapWindow(window);
    }
  }

  /**
   * The browser makes some helper windows when it starts, so its connection is known by the time that matters: the
   * first part of each window's number tells the connection.
   */
  async #isOfBrowser(window: number): Promise<boolean> {
    const connection = this.#server.connectionOf(window);
    if (this.#connections.has(connection)) return true;
    if ((await this.#server.processOf(window)) !== this.#browserPid) return false;
    this.#connections.add(connection);
    return true;
  }
}
