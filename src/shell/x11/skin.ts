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
  #pixels: SkinPixels | null = null;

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
    x.CreateGC(this.#pen, this.#layer, {});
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

  paint(pixels: SkinPixels): void {
    const before = this.#pixels;
    this.#pixels = pixels;
    if (before?.width !== pixels.width || before.height !== pixels.height) {
      this.#server.x.ClearArea(this.#layer, 0, 0, 0, 0, 0);
      this.#server.x.MoveWindow(this.#layer, -MARGIN, -MARGIN);
    }
    this.#put(pixels);
  }

  /** Until the first frame of the new size, the old pixels keep their place on the screen. */
  windowChanges(from: Rect, to: Rect): void {
    this.#server.x.MoveWindow(this.#layer, from.x - to.x - MARGIN, from.y - to.y - MARGIN);
  }

  stop(): void {
    for (const stop of this.#stops) stop();
  }

  #put({ width, height, bgra }: SkinPixels): void {
    const wholePixels = 2;
    this.#server.x.PutImage(
      wholePixels,
      this.#layer,
      this.#pen,
      width,
      height,
      MARGIN,
      MARGIN,
      0,
      ARGB_DEPTH,
      bgra,
    );
  }

  /** The browser calls its whole window opaque, again at each resize; compositors then leave out what lies beneath. */
  #keepSeeThrough(): () => void {
    const opaque = this.#server.atoms._NET_WM_OPAQUE_REGION;
    this.#server.x.DeleteProperty(this.#window, opaque);
    return this.#server.listen('PropertyNotify', ({ wid, atom, state }) => {
      if (wid === this.#window && atom === opaque && state === 0) this.#server.x.DeleteProperty(wid, opaque);
    });
  }

  /** The server forgets the pixels of what is not on the screen. */
  #repaintWhenExposed(): () => void {
    return this.#server.listen('Expose', ({ wid, count }) => {
      if (wid === this.#layer && count === 0 && this.#pixels) this.#put(this.#pixels);
    });
  }
}
