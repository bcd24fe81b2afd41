export interface SurfacePart {
  height: number;
  scrollHeight: number;
  /** An unseen copy of the text, as tall as the text wants to be. */
  isSizeSource: boolean;
  /** Shows that text and scrolls what does not fit. */
  isScrollRegion: boolean;
}

/** How tall a surface would have to be to show all its parts. */
export function measureSurface(border: number, parts: readonly SurfacePart[]): number {
  const source = parts.find(({ isSizeSource }) => isSizeSource);
  const visible = parts.filter(({ isSizeSource }) => !isSizeSource);
  const heights = visible.map(({ height, scrollHeight, isScrollRegion }) =>
    isScrollRegion && source
      ? Math.max(height, source.height, source.scrollHeight)
      : Math.max(height, scrollHeight),
  );
  return Math.ceil(heights.reduce((total, height) => total + height, border));
}

/** Decides which heights are worth telling: each one can move the window. */
export class SurfaceHeight {
  readonly #cap: number;
  #reported = 0;
  #revision: unknown;
  #floor = 0;
  #isStable = false;

  constructor(cap: number) {
    this.#cap = cap;
  }

  /** While stable, a surface never shrinks: text that is being corrected would make it jump. */
  setStable(isStable: boolean): void {
    this.#isStable = isStable;
    this.#floor = isStable ? this.#reported : 0;
  }

  /** The height that the surface keeps while stable; null lets its content decide. */
  get floor(): number | null {
    return this.#floor || null;
  }

  /** The height to ask for, or null when nothing has changed that anybody could see. */
  propose(measured: number, revision: unknown): number | null {
    const wanted = Math.max(Math.min(measured, this.#cap), this.#floor);
    if (Math.abs(wanted - this.#reported) < 1 && revision === this.#revision) return null;
    this.#reported = wanted;
    this.#revision = revision;
    return wanted;
  }

  /** The window has made room, so the surface may now take it. */
  reach(height: number): void {
    if (this.#isStable) this.#floor = Math.max(this.#floor, height);
  }
}
