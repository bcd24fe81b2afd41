import { type Bitmap, changedPart, cutOut, layOver, putIn } from '../bitmap.ts';
import { sameSize } from '../geometry.ts';
import type { Rect, Size } from '../index.ts';
import { eventMask, reply, type XServer } from './server.ts';

/** How far the skin reaches beyond its window on each side, so that it can be shifted when the window grows. */
const MARGIN = 4000;
const ARGB_DEPTH = 32;
/** Longer than a window takes to change its size. */
const RESIZE_MS = 200;

/** A part of the window that is painted apart from its frames. */
export interface Overlay extends Rect {
  /** Over a page of another size it waits for that page's frame. */
  page: Size;
  rgba: Buffer;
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
  /** What is seen, and the same kept by the server, which forgets what stood in a window that was covered or hidden. */
  #seen: { bitmap: Bitmap; copy: number } | null = null;
  #overlay: Overlay | null = null;
  /** What the frame shows beneath the overlay. */
  #beneath: Bitmap | null = null;
  /** The size that the window is on its way to. */
  #change: { size: Size; until: number } | null = null;
  #waiting: NodeJS.Timeout | undefined;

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

  /**
   * While the window changes its size the browser still sends frames of the old one, also squeezed into the new. They
   * wait: nearly always for nothing, since the right one follows.
   */
  paint(frame: Bitmap): void {
    clearTimeout(this.#waiting);
    if (this.#change && Date.now() < this.#change.until && !isNearly(frame, this.#change.size)) {
      this.#waiting = setTimeout(() => this.paint(frame), RESIZE_MS);
      return;
    }
    this.#change = null;
    this.#beneath = null;
    if (this.#overlay) this.#addOverlay(this.#overlay, frame);
    const before = this.#seen;
    if (before && sameSize(before.bitmap, frame)) {
      this.#seen = { bitmap: frame, copy: before.copy };
      const part = changedPart(before.bitmap, frame);
      if (part) this.#show(part);
      return;
    }
    const { x } = this.#server;
    this.#forget();
    this.#seen = { bitmap: frame, copy: x.AllocID() };
    x.CreatePixmap(this.#seen.copy, this.#layer, ARGB_DEPTH, frame.width, frame.height);
    this.#send(whole(frame));
    // all pixels are with the server by now, so the change of size shows no gap
    x.ClearArea(this.#layer, 0, 0, 0, 0, 0);
    x.MoveWindow(this.#layer, -MARGIN, -MARGIN);
    this.#copy(whole(frame));
  }

  /** Stands over this and all later frames. One that is taken away stays on the screen until the next frame. */
  overlay(overlay: Overlay | null): void {
    this.#overlay = overlay;
    if (!overlay) this.#beneath = null;
    else if (this.#seen && this.#addOverlay(overlay, this.#seen.bitmap)) this.#show(overlay);
  }

  /**
   * Until the first frame of the new size, the old pixels keep their place on the screen: the server itself moves the
   * layer in the moment in which it resizes the window.
   */
  windowChanges(from: Rect, to: Rect): void {
    this.#change = { size: to, until: Date.now() + RESIZE_MS };
    const column = anchor(from.x, from.width, to.x, to.width);
    const row = anchor(from.y, from.height, to.y, to.height);
    this.#server.x.ChangeWindowAttributes(this.#layer, { winGravity: 1 + column + 3 * row });
  }

  stop(): void {
    for (const stop of this.#stops) stop();
    clearTimeout(this.#waiting);
    this.#forget();
  }

  /** Answers whether it belongs to this frame. */
  #addOverlay(overlay: Overlay, frame: Bitmap): boolean {
    if (!isNearly(overlay.page, frame)) return false;
    this.#beneath ??= cutOut(frame, overlay);
    putIn(frame, overlay, layOver(this.#beneath, overlay.rgba));
    return true;
  }

  #show(part: Rect): void {
    this.#send(part);
    this.#copy(part);
  }

  #send(part: Rect): void {
    if (!this.#seen) return;
    const { x, y, width, height } = part;
    const { bitmap, copy } = this.#seen;
    const wholePixels = 2;
    const { bgra } = cutOut(bitmap, part);
    this.#server.x.PutImage(wholePixels, copy, this.#pen, width, height, x, y, 0, ARGB_DEPTH, bgra);
  }

  #copy({ x, y, width, height }: Rect): void {
    if (!this.#seen) return;
    const { copy } = this.#seen;
    this.#server.x.CopyArea(copy, this.#layer, this.#pen, x, y, MARGIN + x, MARGIN + y, width, height);
  }

  #forget(): void {
    if (!this.#seen) return;
    this.#server.x.FreePixmap(this.#seen.copy);
    this.#server.x.ReleaseID(this.#seen.copy);
    this.#seen = null;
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
      if (wid === this.#layer && count === 0 && this.#seen) this.#copy(whole(this.#seen.bitmap));
    });
  }
}

/** Scaled displays round. */
const isNearly = (a: Size, b: Size): boolean =>
  Math.abs(a.width - b.width) <= 2 && Math.abs(a.height - b.height) <= 2;

const whole = ({ width, height }: Size): Rect => ({ x: 0, y: 0, width, height });

/** Which part of a side stays where it is while the side changes: its start (0), its middle (1) or its end (2). */
function anchor(from: number, fromLength: number, to: number, toLength: number): number {
  const grown = toLength - fromLength;
  return grown === 0 ? 0 : Math.min(2, Math.max(0, Math.round((2 * (from - to)) / grown)));
}
