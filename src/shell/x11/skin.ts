import type { Rect } from '../index.ts';
import { eventMask, reply, type XServer } from './server.ts';

/** How far the skin reaches beyond its window on each side, so that it can be shifted when the window grows. */
const MARGIN = 4000;
const ARGB_DEPTH = 32;

export interface SkinPixels {
  width: number;
  height: number;
  /** Blue, green, red, alpha; the colours are multiplied by the alpha already. */
  bgra: Buffer;
}

/**
 * A see-through layer over a window whose own pixels are opaque. The pointer, the cursor and the keyboard go through
 * it to the window beneath.
 */
export class Skin {
  readonly #server: XServer;
  readonly #window: number;
  readonly #layer: number;
  readonly #pen: number;
  readonly #stops: Array<() => void>;
  /** The last frame, kept by the server, which forgets what stood in a window that was covered or hidden. */
  #frame: { id: number; width: number; height: number } | null = null;

  private constructor(server: XServer, window: number, visual: number) {
    this.#server = server;
    this.#window = window;
    const { x, root } = server;
    const colormap = x.AllocID();
    x.CreateColormap(colormap, root, visual, 0);
    this.#layer = x.AllocID();
    const side = 4 * MARGIN;
    x.CreateWindow(this.#layer, window, -MARGIN, -MARGIN, side, side, 0, ARGB_DEPTH, 1, visual, {
      backgroundPixel: 0,
      borderPixel: 0,
      colormap,
      eventMask: eventMask.Exposure,
    });
    this.#pen = x.AllocID();
    x.CreateGC(this.#pen, this.#layer, { graphicsExposures: 0 });
    this.#stops = [this.#keepSeeThrough(), this.#repaintWhenExposed()];
  }

  /** Null where the window has no alpha channel: no compositor runs. */
  static async cover(server: XServer, window: number): Promise<Skin | null> {
    const { depth } = await reply<{ depth: number }>((done) => server.x.GetGeometry(window, done));
    if (depth !== ARGB_DEPTH) return null;
    const { visual } = await reply<{ visual: number }>((done) => server.x.GetWindowAttributes(window, done));
    const skin = new Skin(server, window, visual);
    server.cut(skin.#layer, 'input', []);
    server.x.MapWindow(skin.#layer);
    return skin;
  }

  paint({ width, height, bgra }: SkinPixels): void {
    const { x } = this.#server;
    const resized = this.#frame?.width !== width || this.#frame.height !== height;
    const frame = resized ? this.#newFrame(width, height) : this.#frame;
    if (!frame) return;
    const wholePixels = 2;
    x.PutImage(wholePixels, frame.id, this.#pen, width, height, 0, 0, 0, ARGB_DEPTH, bgra);
    // all pixels are with the server by now, so the change of size shows no gap
    if (resized) {
      x.ClearArea(this.#layer, 0, 0, 0, 0, 0);
      x.MoveWindow(this.#layer, -MARGIN, -MARGIN);
    }
    this.#show();
  }

  /**
   * Until the first frame of the new size, the old pixels keep their place on the screen: the server itself moves the
   * layer in the moment in which it resizes the window.
   */
  windowChanges(from: Rect, to: Rect): void {
    const column = anchor(from.x, from.width, to.x, to.width);
    const row = anchor(from.y, from.height, to.y, to.height);
    this.#server.x.ChangeWindowAttributes(this.#layer, { winGravity: 1 + column + 3 * row });
  }

  stop(): void {
    for (const stop of this.#stops) stop();
    this.#forgetFrame();
  }

  #newFrame(width: number, height: number) {
    const { x } = this.#server;
    this.#forgetFrame();
    this.#frame = { id: x.AllocID(), width, height };
    x.CreatePixmap(this.#frame.id, this.#layer, ARGB_DEPTH, width, height);
    return this.#frame;
  }

  #forgetFrame(): void {
    if (!this.#frame) return;
    this.#server.x.FreePixmap(this.#frame.id);
    this.#server.x.ReleaseID(this.#frame.id);
    this.#frame = null;
  }

  #show(): void {
    if (!this.#frame) return;
    const { id, width, height } = this.#frame;
    this.#server.x.CopyArea(id, this.#layer, this.#pen, 0, 0, MARGIN, MARGIN, width, height);
  }

  /** The browser calls its whole window opaque, again at each resize; compositors then leave out what lies beneath. */
  #keepSeeThrough(): () => void {
    const opaque = this.#server.atoms._NET_WM_OPAQUE_REGION;
    this.#server.x.DeleteProperty(this.#window, opaque);
    return this.#server.listen('PropertyNotify', ({ wid, atom, state }) => {
      if (wid === this.#window && atom === opaque && state === 0) this.#server.x.DeleteProperty(wid, opaque);
    });
  }

  #repaintWhenExposed(): () => void {
    return this.#server.listen('Expose', ({ wid, count }) => {
      if (wid === this.#layer && count === 0) this.#show();
    });
  }
}

/** Which part of a side stays where it is while the side changes: its start (0), its middle (1) or its end (2). */
function anchor(from: number, fromLength: number, to: number, toLength: number): number {
  const grown = toLength - fromLength;
  return grown === 0 ? 0 : Math.min(2, Math.max(0, Math.round((2 * (from - to)) / grown)));
}
