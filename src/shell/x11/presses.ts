import type { Point } from '../index.ts';
import { reply, type XServer } from './server.ts';

type Listener = (at: Point) => void;

const ALL_MASTER_DEVICES = 1;

/** Hears where a button of the pointer is pressed, on the whole desktop, but only while somebody wants to know. */
export class Presses {
  readonly #server: XServer;
  readonly #listeners = new Set<Listener>();

  constructor(server: XServer) {
    this.#server = server;
    server.listen('XIRawButtonPress', () => void this.#tell());
  }

  /** Answers how to stop that. */
  listen(listener: Listener): () => void {
    this.#listeners.add(listener);
    void this.#select();
    return () => {
      this.#listeners.delete(listener);
      void this.#select();
    };
  }

  async #select(): Promise<void> {
    const input = await this.#server.extension('xinput').catch(() => null);
    input?.XISelectEvents(this.#server.root, {
      deviceId: ALL_MASTER_DEVICES,
      mask: this.#listeners.size > 0 ? ['RawButtonPress'] : [],
    });
  }

  async #tell(): Promise<void> {
    const { x, root } = this.#server;
    const { rootX, rootY } = await reply<{ rootX: number; rootY: number }>((done) =>
      x.QueryPointer(root, done),
    );
    for (const listener of [...this.#listeners]) listener({ x: rootX, y: rootY });
  }
}
