import { eventMask, reply, type XServer } from '../x11/server.ts';

interface Expected {
  token: string;
  found(window: number): void;
}

/**
 * Takes each new application window from the browser before its first appearance. The browser maps a window some
 * 45 ms after making it, with a place, a frame and a focus of its own choice; until we have dressed it, the window
 * manager must not care for it and the user must not see it.
 */
export class WindowNursery {
  readonly #server: XServer;
  readonly #browserPid: number;
  readonly #expected = new Set<Expected>();
  readonly #caught = new Set<number>();
  readonly #stops: Array<() => void>;

  constructor(server: XServer, browserPid: number) {
    this.#server = server;
    this.#browserPid = browserPid;
    server.watchRoot(eventMask.SubstructureNotify);
    this.#stops = [
      server.listen('CreateNotify', ({ wid, width, overrideRedirect }) => {
        if (!overrideRedirect && width > 1 && this.#expected.size > 0) void this.#catch(wid);
      }),
      server.listen('MapNotify', ({ wid }) => {
        if (this.#caught.delete(wid)) void this.#deliver(wid);
      }),
    ];
  }

  /** The browser writes the last part of the page's address into the window's class. */
  next(token: string): Promise<number> {
    return new Promise((resolve) => {
      const expected = {
        token,
        found: (window: number) => {
          this.#expected.delete(expected);
          resolve(window);
        },
      };
      this.#expected.add(expected);
    });
  }

  stop(): void {
    for (const stop of this.#stops) stop();
  }

  async #catch(window: number): Promise<void> {
    if ((await this.#ownerOf(window)) !== this.#browserPid) return;
    this.#caught.add(window);
    const shape = await this.#server.extension('shape');
    this.#server.x.ChangeWindowAttributes(window, { overrideRedirect: true });
    shape.Rectangles(0, 0, window, 0, 0, []);
  }

  async #deliver(window: number): Promise<void> {
    const { x } = this.#server;
    const name = (await this.#server.bytes(window, 'WM_CLASS')).toString();
    const expected = [...this.#expected].find(({ token }) => name.includes(token));
    x.UnmapWindow(window);
    x.ChangeWindowAttributes(window, { overrideRedirect: false });
    if (expected) {
      expected.found(window);
    } else {
      // a dialog of the browser's own, for one
      const shape = await this.#server.extension('shape');
      shape.Mask(0, 0, window, 0, 0, 0);
      x.MapWindow(window);
    }
  }

  async #ownerOf(window: number): Promise<number | undefined> {
    const resources = await this.#server.extension('res');
    const processId = 2;
    const [client] = await reply<{ value: number[] }[]>((done) =>
      resources.QueryClientIds([{ client: window, mask: processId }], done),
    ).catch(() => []);
    return client?.value[0];
  }
}
