import { eventMask, type XServer } from './server.ts';

/** Remembers which foreign window had the focus last, to give it back. */
export class FocusHistory {
  readonly #server: XServer;
  readonly #isOurs: (window: number) => boolean;
  #last = 0;

  constructor(server: XServer, isOurs: (window: number) => boolean) {
    this.#server = server;
    this.#isOurs = isOurs;
    server.watchRoot(eventMask.PropertyChange);
    server.listen('PropertyNotify', ({ wid, atom }) => {
      if (wid === server.root && atom === server.atoms._NET_ACTIVE_WINDOW) void this.#note();
    });
    void this.#note();
  }

  giveBack(): void {
    const fromPager = 2;
    const toWhereverThePointerIs = 1;
    if (this.#last) this.#server.tell(this.#last, '_NET_ACTIVE_WINDOW', [fromPager, 0, 0]);
    else this.#server.x.SetInputFocus(toWhereverThePointerIs, toWhereverThePointerIs);
  }

  async #note(): Promise<void> {
    const [active = 0] = await this.#server.numbers(this.#server.root, '_NET_ACTIVE_WINDOW');
    if (active && !this.#isOurs(active)) this.#last = active;
  }
}
