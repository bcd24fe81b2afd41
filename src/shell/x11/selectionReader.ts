import type { XEvents } from 'x11';
import { answerWithin } from '../../shared/async/answerWithin.ts';
import { deferred } from '../../shared/async/deferred.ts';
import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { eventMask, reply, type XServer } from './server.ts';

/** A program that owns the selection but does not answer must not hold us up. */
const ANSWER_MS = 1000;

/** Asks whichever program holds a selection for its content. */
export class SelectionReader {
  readonly #server: XServer;
  readonly #window: number;
  readonly #queue = new SerialQueue();

  constructor(server: XServer) {
    this.#server = server;
    this.#window = server.x.AllocID();
    server.x.CreateWindow(this.#window, server.root, -10, -10, 1, 1, 0, 0, 1, 0, {
      eventMask: eventMask.PropertyChange,
    });
  }

  /** Null when nobody holds the selection or its owner has no such form. */
  read(selection: number, target: number): Promise<Buffer | null> {
    return this.#queue.run(async () => {
      const { x, atoms } = this.#server;
      // An answer that was given up may still come, and would pass for this one
      const answer = this.#next(
        'SelectionNotify',
        (event) =>
          event.requestor === this.#window && event.selection === selection && event.target === target,
      );
      x.ConvertSelection(this.#window, selection, target, atoms.ORVANE_SELECTION, 0);
      if (!(await answer)?.property) return null;
      const nextPiece = this.#nextPiece();
      const { type, data } = await this.#take();
      return type === atoms.INCR ? this.#join(nextPiece) : data;
    });
  }

  /** A large value comes in pieces, each after the one before was taken; an empty one is the last. */
  async #join(firstPiece: Promise<unknown>): Promise<Buffer | null> {
    const pieces: Buffer[] = [];
    for (let ready = firstPiece; await ready; ) {
      ready = this.#nextPiece();
      const { data } = await this.#take();
      if (data.length === 0) return Buffer.concat(pieces);
      pieces.push(data);
    }
    return null;
  }

  #nextPiece() {
    const written = 0;
    return this.#next(
      'PropertyNotify',
      ({ wid, atom, state }) =>
        wid === this.#window && atom === this.#server.atoms.ORVANE_SELECTION && state === written,
    );
  }

  #take() {
    const remove = 1;
    const everything = 1 << 28;
    return reply<{ type: number; data: Buffer }>((done) =>
      this.#server.x.GetProperty(
        remove,
        this.#window,
        this.#server.atoms.ORVANE_SELECTION,
        0,
        0,
        everything,
        done,
      ),
    );
  }

  #next<Name extends keyof XEvents>(
    name: Name,
    concerns: (event: XEvents[Name]) => boolean,
  ): Promise<XEvents[Name] | null> {
    const answer = deferred<XEvents[Name]>();
    const stop = this.#server.listen(name, (event) => concerns(event) && answer.resolve(event));
    return answerWithin(answer.promise, ANSWER_MS, null).finally(stop);
  }
}
