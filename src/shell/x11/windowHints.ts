import type { Rect, Size, WindowKind } from '../index.ts';
import type { AtomName } from './atoms.ts';
import type { XServer } from './server.ts';

const KINDS: Readonly<Record<WindowKind, AtomName>> = {
  normal: '_NET_WM_WINDOW_TYPE_NORMAL',
  toolbar: '_NET_WM_WINDOW_TYPE_TOOLBAR',
  notification: '_NET_WM_WINDOW_TYPE_NOTIFICATION',
  panel: '_NET_WM_WINDOW_TYPE_UTILITY',
};

export interface SizeLimits {
  /** False: the user can't change the present size. */
  resizable: boolean;
  smallest?: Size | undefined;
  largest?: Size | undefined;
}

/** What window managers read from a window's properties. */
export class WindowHints {
  readonly #server: XServer;
  readonly #window: number;
  /** As the browser wrote them. They are read once, so that a change never comes later than what follows it. */
  readonly #protocols: number[];
  readonly #wmHints: number[];
  #icon: Buffer | null = null;
  /** Changes of the icon that are our own, and not heard of yet. */
  #ownIcons = 0;

  private constructor(server: XServer, window: number, protocols: number[], wmHints: number[]) {
    this.#server = server;
    this.#window = window;
    this.#protocols = protocols;
    this.#wmHints = wmHints;
  }

  static async read(server: XServer, window: number): Promise<WindowHints> {
    const [protocols, wmHints] = await Promise.all([
      server.numbers(window, 'WM_PROTOCOLS'),
      server.numbers(window, 'WM_HINTS'),
    ]);
    return new WindowHints(server, window, protocols, wmHints);
  }

  setFrameless(): void {
    const decorationsGiven = 2;
    this.#server.setNumbers(this.#window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [
      decorationsGiven,
      0,
      0,
      0,
      0,
    ]);
  }

  setKind(kind: WindowKind): void {
    this.#server.setNumbers(this.#window, '_NET_WM_WINDOW_TYPE', 'ATOM', [this.#server.atoms[KINDS[kind]]]);
  }

  setTitle(title: string): void {
    this.#server.setText(this.#window, '_NET_WM_NAME', 'UTF8_STRING', title);
    this.#server.setText(this.#window, 'WM_NAME', 'UTF8_STRING', title);
  }

  /** Desktops find the application's icon and group its windows by the second of these names. */
  setClass(instance: string, application: string): void {
    this.#server.setText(this.#window, 'WM_CLASS', 'STRING', `${instance}\0${application}\0`);
  }

  setIcon(icon: Buffer): void {
    this.#icon = icon;
    this.#ownIcons += 1;
    this.#server.setBytes(this.#window, '_NET_WM_ICON', 'CARDINAL', icon);
  }

  /** After each change of it: the browser puts its own in its place. */
  keepIcon(): void {
    if (this.#ownIcons > 0) this.#ownIcons -= 1;
    else if (this.#icon) this.setIcon(this.#icon);
  }

  /** The user's own choice of place and size, as far as the window manager can tell, so it keeps them. */
  setPlacement(bounds: Rect, limits: SizeLimits): void {
    const smallest = limits.resizable ? limits.smallest : bounds;
    const largest = limits.resizable ? limits.largest : bounds;
    const place = 1 | 4;
    const size = 2 | 8;
    const gravity = 512;
    const staticGravity = 10;
    this.#server.setNumbers(this.#window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', [
      place | size | gravity | (smallest ? 16 : 0) | (largest ? 32 : 0),
      ...[bounds.x, bounds.y, bounds.width, bounds.height],
      ...[smallest?.width ?? 0, smallest?.height ?? 0, largest?.width ?? 0, largest?.height ?? 0],
      ...[0, 0, 0, 0, 0, 0, 0, 0],
      staticGravity,
    ]);
  }

  /** Without the input hint and `WM_TAKE_FOCUS` no window manager ever gives it the keyboard. */
  setFocusable(on: boolean): void {
    const takeFocus = this.#server.atoms.WM_TAKE_FOCUS;
    const inputGiven = 1;
    const [flags = 0, , ...rest] = this.#wmHints;
    const others = this.#protocols.filter((protocol) => protocol !== takeFocus);
    const hints = [flags | inputGiven, on ? 1 : 0, ...rest];
    while (hints.length < 9) hints.push(0);
    this.#server.setNumbers(this.#window, 'WM_HINTS', 'WM_HINTS', hints);
    this.#server.setNumbers(this.#window, 'WM_PROTOCOLS', 'ATOM', on ? [...others, takeFocus] : others);
  }
}
