// What a page's global object offers, as far as the shell's scripts use it. They compile with the service, which has
// no page, and travel to the browser as the source of their functions.

export interface PageEvent {
  /**
   * Listeners that act only on what the page left unused read this first: silenceBrowserKeys,
   * reportContextMenus and refuseStrayFiles return when it is set.
   */
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}
export interface PageTextEvent extends PageEvent {
  readonly detail: string;
  readonly target: PageCanvas;
}
/** What the target of an event is, where the event is one of a canvas. */
interface PageCanvas {
  /**
   * Counted in the canvas's own pixels, which takeMovingPictures passes on unscaled, while it
   * multiplies the place from getBoundingClientRect by devicePixelRatio.
   */
  readonly width: number;
  readonly height: number;
  getBoundingClientRect(): { left: number; top: number };
  checkVisibility(options: { opacityProperty: true }): boolean;
}
export interface PageKeyEvent extends PageEvent {
  readonly key: string;
  readonly code: string;
  readonly ctrlKey: boolean;
  readonly altKey: boolean;
  readonly metaKey: boolean;
  readonly shiftKey: boolean;
  getModifierState(name: 'AltGraph'): boolean;
  stopImmediatePropagation(): void;
}
export interface PagePointerEvent extends PageEvent {
  readonly clientX: number;
  readonly clientY: number;
  /**
   * Unknown because a target need not be an element: listeners cast it and call closest only if it
   * is there.
   */
  readonly target: unknown;
  readonly button: number;
  readonly screenX: number;
  readonly screenY: number;
  /** Which click of a row of clicks it is. */
  readonly detail: number;
}
interface PageDragEvent extends PageEvent {
  readonly dataTransfer: { readonly types: readonly string[]; dropEffect: string };
}
export interface PageElement {
  textContent: string;
  disabled: boolean;
  readonly style: { cssText: string };
  readonly offsetWidth: number;
  readonly offsetHeight: number;
  append(...children: PageElement[]): void;
  attachShadow(options: { mode: 'closed' }): PageShadow;
  addEventListener(
    type: 'click' | 'pointerdown' | 'mousedown',
    listener: (event: PagePointerEvent & { stopPropagation(): void }) => void,
  ): void;
  remove(): void;
  focus(): void;
}
interface PageShadow {
  adoptedStyleSheets: object[];
  append(...children: PageElement[]): void;
}
/**
 * Ties each event name to what its listener receives. A script that listens on the page for a name
 * not entered here does not compile.
 */
interface PageEvents {
  blur: PageEvent;
  pointerdown: PageEvent;
  resize: PageEvent;
  beforeunload: PageEvent;
  contextmenu: PagePointerEvent;
  keydown: PageKeyEvent;
  mousedown: PagePointerEvent;
  wheel: PageEvent & { readonly ctrlKey: boolean };
  dragover: PageDragEvent;
  drop: PageDragEvent;
  DOMContentLoaded: PageEvent;
}

/**
 * A listener added with capture is removed only if the same flag is given again, as popUpMenu does
 * for keydown.
 */
type PageListening = <Type extends keyof PageEvents>(
  type: Type,
  listener: (event: PageEvents[Type]) => void,
  options?: { capture: true } | { passive: false },
) => void;

export interface PageScope {
  readonly top: unknown;
  readonly document: {
    addEventListener(type: string, listener: (event: PageTextEvent) => void): void;
    dispatchEvent(event: object): void;
    createElement(name: string): PageElement;
    /**
     * An animation may lack an effect, and an effect a target, so takeMovingPictures chains
     * through both before it asks whether the canvas lies inside.
     */
    getAnimations(): readonly { effect: { target: { contains(other: object): boolean } | null } | null }[];
    readonly documentElement: PageElement;
  };
  readonly innerWidth: number;
  readonly innerHeight: number;
  /**
   * Screen pixels to one CSS pixel: at 1.5, a canvas whose left edge is at 101 is reported at x
   * 152, rounded from 151.5.
   */
  readonly devicePixelRatio: number;
  readonly CSSStyleSheet: new () => { replaceSync(css: string): void };
  readonly CustomEvent: new (type: string, options: { detail: string }) => object;
  addEventListener: PageListening;
  removeEventListener: PageListening;
  getSelection(): { toString(): string } | null;
}
