import { answerWithin } from '../../shared/async/answerWithin.ts';
import { deferred } from '../../shared/async/deferred.ts';
import { processNameOf } from './clipboardHistories.ts';
import type { SelectionOwner } from './selectionOwner.ts';
import { reply, type XServer } from './server.ts';

/** Window managers that fetch a copy of all that is copied at once, by the names of their processes. */
const KEEPERS = ['gnome-shell', 'mutter', 'cinnamon', 'muffin', 'budgie-wm', 'gala'];

/** What other programs have done with the content that we last offered. */
export class ClipboardVisitors {
  readonly #server: XServer;
  readonly #owner: SelectionOwner;
  /** The windows through which they have fetched it. */
  #fetchers: number[] = [];
  #noticed = deferred<void>();
  #successor: Promise<number | undefined> | undefined;

  constructor(server: XServer, owner: SelectionOwner) {
    this.#server = server;
    this.#owner = owner;
    const { atoms } = server;
    // A clipboard history reads these to learn that it may not read on
    const marks = [atoms['x-kde-passwordManagerHint'], atoms['application/x-kde-syncselection']];
    owner.on('fetched', (target, window) => {
      if (!marks.includes(target)) this.#fetchers.push(window);
    });
    owner.on('noticed', (selection) => {
      if (selection === server.atoms.CLIPBOARD) this.#noticed.resolve();
    });
    owner.on('lost', (selection) => {
      if (selection !== server.atoms.CLIPBOARD) return;
      this.#successor = reply<number>((done) => server.x.GetSelectionOwner(selection, done)).then(
        (window) => (window ? server.processOf(window) : undefined),
        () => undefined,
      );
    });
  }

  forget(): void {
    this.#fetchers = [];
    this.#noticed = deferred();
    this.#successor = undefined;
  }

  async untilNoticed(limitMs: number): Promise<void> {
    await answerWithin(this.#noticed.promise, limitMs, undefined);
  }

  /** Whoever has taken the clipboard over meanwhile may have handed the content on. */
  async untilFetched(limitMs: number): Promise<boolean> {
    const fetched = deferred<true>();
    const look = async () => {
      if (this.#successor || (await this.#isFetched())) fetched.resolve(true);
    };
    this.#owner.on('fetched', look).on('lost', look);
    void look();
    const answer = await answerWithin(fetched.promise, limitMs, false);
    this.#owner.off('fetched', look).off('lost', look);
    return answer;
  }

  /** Under Wayland a keeper also fetches for the native program that pastes, so only its first fetch doesn't count. */
  async #isFetched(): Promise<boolean> {
    const names = await Promise.all(this.#fetchers.map((window) => processNameOf(this.#server, window)));
    return names.length > KEEPERS.filter((keeper) => names.includes(keeper)).length;
  }

  async wasTakenBy(window: number): Promise<boolean> {
    const [taker, named] = await Promise.all([this.#successor, this.#server.processOf(window)]);
    return taker === undefined || named === undefined || taker === named;
  }
}
