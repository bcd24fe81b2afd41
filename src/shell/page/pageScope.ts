// What a page's global object offers, as far as the shell's scripts use it. They compile with the service, which has
// no page, and travel to the browser as the source of their functions.

export interface PageEvent {
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}
export interface PageTextEvent extends PageEvent {
  readonly detail: string;
}
export interface PageKeyEvent extends PageEvent {
  readonly key: string;
  readonly ctrlKey: boolean;
  readonly altKey: boolean;
  readonly metaKey: boolean;
  readonly shiftKey: boolean;
  getModifierState(name: 'AltGraph'): boolean;
}
export interface PagePointerEvent extends PageEvent {
  readonly clientX: number;
  readonly clientY: number;
  readonly target: unknown;
}
interface PageEvents {
  beforeunload: PageEvent;
  contextmenu: PagePointerEvent;
  keydown: PageKeyEvent;
}

export interface PageScope {
  readonly top: unknown;
  readonly document: {
    addEventListener(type: string, listener: (event: PageTextEvent) => void): void;
    dispatchEvent(event: object): void;
  };
  readonly CustomEvent: new (type: string, options: { detail: string }) => object;
  addEventListener<Type extends keyof PageEvents>(
    type: Type,
    listener: (event: PageEvents[Type]) => void,
  ): void;
  getSelection(): { toString(): string } | null;
}
