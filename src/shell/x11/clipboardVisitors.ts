import { answerWithin } from '../../shared/async/answerWithin.ts';
import { deferred } from '../../shared/async/deferred.ts';
import type { SelectionOwner } from './selectionOwner.ts';
import { reply, type XServer } from './server.ts';

/** What other programs have done with the content that we last offered. A keeper of clipboards fetches all of it. */
export class ClipboardVisitors {
  readonly #server: XServer;
  readonly #owner: SelectionOwner;
  /** Connections to the display server. */
  readonly #fetchers = new Set<number>();
  #successor: Promise<number | undefined> | undefined;

  constructor(server: XServer, owner: SelectionOwner) {
    this.#server = server;
    this.#owner = owner;
    owner.on('fetched', (window) => this.#fetchers.add(server.connectionOf(window)));
    owner.on('lost', (selection) => {
      if (selection !== server.atoms.CLIPBOARD) return;
      this.#successor = reply<number>((done) => server.x.GetSelectionOwner(selection, done)).then(
        (window) => (window ? server.processOf(window) : undefined),
        () => undefined,
      );
    });
  }

  forget(): void {
    this.#fetchers.clear();
    this.#successor = undefined;
  }

  async untilFetched(limitMs: number): Promise<void> {
    const { focus } = await reply<{ focus: number }>((done) => this.#server.x.GetInputFocus(done));
    const inFront = this.#server.connectionOf(focus);
    const fetched = deferred<void>();
    // The server's own windows have the focus when no X11 program has it
    const look = () => (inFront === 0 || this.#fetchers.has(inFront)) && fetched.resolve();
    this.#owner.on('fetched', look);
    look();
    await answerWithin(fetched.promise, limitMs, undefined);
    this.#owner.off('fetched', look);
  }

  async wasTakenBy(window: number): Promise<boolean> {
    const [taker, named] = await Promise.all([this.#successor, this.#server.processOf(window)]);
    return taker === undefined || named === undefined || taker === named;
  }
}
