import { X11Clipboard } from '../../src/shell/x11/clipboard.ts';
import { eventMask, XServer } from '../../src/shell/x11/server.ts';

const CONTROL = 4;

/** The window of another program that takes what is pasted into it, and tells when it has it. */
export class TextField {
  readonly #server: XServer;
  readonly #clipboard: X11Clipboard;
  readonly #window: number;

  private constructor(server: XServer) {
    this.#server = server;
    this.#clipboard = new X11Clipboard(server);
    this.#window = server.x.AllocID();
  }

  /** Settles when it has the keyboard. */
  static async open(): Promise<TextField> {
    const field = new TextField(await XServer.connect());
    await field.#show();
    return field;
  }

  async #show(): Promise<void> {
    const { x, root } = this.#server;
    x.CreateWindow(this.#window, root, 100, 100, 400, 200, 0, 0, 1, 0, {
      eventMask: eventMask.KeyPress | eventMask.FocusChange,
    });
    const focused = new Promise<void>((resolve) => {
      this.#server.listen('FocusIn', () => resolve());
    });
    x.MapWindow(this.#window);
    await focused;
  }

  /** Answers the next text that is pasted, and when it was there. */
  nextPaste(): Promise<{ text: string; at: number }> {
    return new Promise((resolve) => {
      const stop = this.#server.listen('KeyPress', async ({ buttons }) => {
        if ((buttons & CONTROL) === 0) return;
        stop();
        const text = await this.#clipboard.readText();
        resolve({ text, at: performance.now() });
      });
    });
  }

  stop(): void {
    this.#server.stop();
  }
}
