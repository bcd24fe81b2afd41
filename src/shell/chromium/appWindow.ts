import { EventEmitter } from 'node:events';
import type { DesktopWay } from '../desktops/desktopWay.ts';
import { holds, samePlace, sameRect, sameSize, toPage, toScreen, wholePixels } from '../geometry.ts';
import type {
  EditCommand,
  MenuItem,
  Point,
  Rect,
  ShellWindow,
  ShellWindowEvents,
  Size,
  WindowChrome,
  WindowLevel,
  WindowSpec,
} from '../index.ts';
import { chromeOf } from '../windowChrome.ts';
import type { ActiveWindow } from '../x11/activeWindow.ts';
import type { DesktopWindow } from '../x11/desktopWindow.ts';
import type { PointerMove } from '../x11/pointer.ts';
import type { Skin } from '../x11/skin.ts';
import { followGrip } from './grips.ts';
import type { Page } from './page.ts';

export interface AppWindowNeeds {
  id: number;
  page: Page;
  desktop: DesktopWindow;
  /** Only of a window that can be seen through. */
  skin: Skin | null;
  /** Screen pixels for one pixel of a page. */
  scale: number;
  activeWindow: ActiveWindow;
  way: DesktopWay;
  /** Answers how to stop that. */
  hearPresses(listener: (at: Point) => void): () => void;
  followPointer(window: ShellWindow, place?: (wanted: Rect) => Point): Promise<void>;
  trackPointer(pressedAt: Point): AsyncIterable<PointerMove>;
}

const MAXIMIZED = ['_NET_WM_STATE_MAXIMIZED_VERT', '_NET_WM_STATE_MAXIMIZED_HORZ'] as const;
const NOT_IN_TASKBAR = ['_NET_WM_STATE_SKIP_TASKBAR', '_NET_WM_STATE_SKIP_PAGER'] as const;

/** A page and its window on the desktop, as one thing. */
export class AppWindow extends EventEmitter<ShellWindowEvents> implements ShellWindow {
  readonly id: number;
  readonly nativeId: number;
  readonly #page: Page;
  readonly #desktop: DesktopWindow;
  readonly #needs: AppWindowNeeds;
  #destroyed = false;
  #visible = false;
  #zoom = 1;
  #bounds: Rect;
  #announcedBounds: Rect;
  readonly #largest: Size | undefined;
  #chrome: WindowChrome;
  #onAllWorkspaces: boolean;
  #stopHearingPresses: () => void = () => undefined;
  #was = { minimized: false, maximized: false, fullScreen: false };

  constructor(needs: AppWindowNeeds, spec: WindowSpec) {
    super();
    this.setMaxListeners(0); // nearly every area of the service follows a window
    this.#needs = needs;
    this.#page = needs.page;
    this.#desktop = needs.desktop;
    this.id = needs.id;
    this.nativeId = needs.desktop.id;
    this.#bounds = this.#announcedBounds = toPage(needs.desktop.bounds, needs.scale);
    this.#largest = spec.maxSize;
    this.#chrome = chromeOf(spec);
    this.#onAllWorkspaces = spec.allWorkspaces ?? false;
    this.#applyLimits();
    this.#passOnPageEvents();
    this.#desktop.on('bounds', () => this.#boundsChanged());
    this.#desktop.on('states', () => this.#statesChanged());
    this.#desktop.on('focus', () => this.emit(this.#desktop.focused ? 'focus' : 'blur'));
  }

  get destroyed(): boolean {
    return this.#destroyed;
  }
  get visible(): boolean {
    return this.#visible;
  }
  get focused(): boolean {
    return this.#desktop.focused;
  }
  get minimized(): boolean {
    return this.#desktop.has('_NET_WM_STATE_HIDDEN');
  }
  get maximized(): boolean {
    return MAXIMIZED.every((state) => this.#desktop.has(state));
  }
  get fullScreen(): boolean {
    return this.#desktop.has('_NET_WM_STATE_FULLSCREEN');
  }
  get onAllWorkspaces(): boolean {
    return this.#onAllWorkspaces;
  }
  get chrome(): WindowChrome {
    return this.#chrome;
  }
  get loading(): boolean {
    return this.#page.loading;
  }
  get crashed(): boolean {
    return this.#page.crashed;
  }
  get url(): string {
    return this.#page.url;
  }

  reload(): Promise<void> {
    return this.#page.reload();
  }
  evaluate<Value>(expression: string): Promise<Value> {
    return this.#page.evaluate(expression) as Promise<Value>;
  }
  filePath(expression: string): Promise<string> {
    return this.#page.filePath(expression);
  }
  post(text: string): void {
    this.#page.post(text);
  }

  async show(): Promise<void> {
    await this.#appear();
    this.focus();
  }

  async showInactive(): Promise<void> {
    await this.#appear();
    await this.#desktop.leaveFront();
  }

  async hide(): Promise<void> {
    if (!this.#visible) return;
    this.#visible = false;
    await this.#desktop.hide();
    this.emit('hide');
  }

  focus(): void {
    this.#desktop.activate();
  }
  focusLater(): () => void {
    const since = this.#desktop.now();
    return () => this.#desktop.activate(since);
  }
  blur(): void {
    if (!this.focused) return;
    const { way } = this.#needs;
    if (way.findsNextWindow) void this.#desktop.stepAside();
    else if (way.focusBefore) void way.focusBefore(this.nativeId).catch(() => undefined);
    else if (!this.#desktop.isManagedForKeyboard) void this.#needs.activeWindow.giveFocusBack(this.nativeId);
  }
  raise(): void {
    this.#desktop.raise();
  }

  close(): void {
    if (this.#chrome.closable && this.#page.mayClose()) this.destroy();
  }
  destroy(): void {
    this.#page.close();
  }

  minimize(): void {
    if (this.#chrome.minimizable) this.#desktop.minimize();
  }
  maximize(): void {
    if (this.#chrome.maximizable) this.#desktop.setStates(MAXIMIZED, true);
  }
  unmaximize(): void {
    this.#desktop.setStates(MAXIMIZED, false);
  }
  restore(): void {
    if (this.minimized) this.#desktop.activate();
    else this.unmaximize();
  }
  setFullScreen(on: boolean): void {
    this.#desktop.setStates(['_NET_WM_STATE_FULLSCREEN'], on && this.#chrome.fullscreenable);
  }

  getBounds(): Rect {
    return { ...this.#bounds };
  }
  getNormalBounds(): Rect {
    return toPage(this.#desktop.normalBounds, this.#needs.scale);
  }

  async setBounds(bounds: Rect): Promise<void> {
    if (this.maximized || this.fullScreen)
      await this.#desktop.leaveStates([...MAXIMIZED, '_NET_WM_STATE_FULLSCREEN']);
    const next = wholePixels(bounds);
    if (this.#destroyed || sameRect(next, this.#bounds)) return;
    const before = this.#desktop.bounds;
    const after = toScreen(next, this.#needs.scale);
    this.#bounds = next;
    if (!sameSize(before, after)) this.#needs.skin?.windowChanges(before, after);
    await this.#desktop.setBounds(after);
  }

  setChrome(change: Partial<WindowChrome>): void {
    this.#chrome = { ...this.#chrome, ...change };
    this.#applyLimits();
  }
  setLevel(level: WindowLevel): void {
    this.#desktop.setStates(['_NET_WM_STATE_ABOVE'], level !== 'none');
  }
  setFocusable(on: boolean): void {
    this.#desktop.setFocusable(on);
  }
  setInTaskbar(on: boolean): void {
    this.#desktop.setStates(NOT_IN_TASKBAR, !on);
  }
  setAllWorkspaces(on: boolean): void {
    this.#onAllWorkspaces = on;
    this.#desktop.setEveryWorkspace(on);
  }
  isOnOtherWorkspace(): Promise<boolean> {
    return this.#desktop.isOnOtherWorkspace();
  }
  setInputRegion(region: Rect[] | null): void {
    this.#desktop.setInputRegion(region?.map((rect) => toScreen(rect, this.#needs.scale)) ?? null);
    this.#stopHearingPresses();
    if (!region) this.#stopHearingPresses = this.#needs.hearPresses((at) => this.#pressed(at));
  }
  popUpMenu(items: readonly MenuItem[], at: Point): void {
    this.#page.popUpMenu(items, at);
  }
  edit(command: EditCommand): void {
    this.#page.edit(command);
  }
  setZoom(factor: number): void {
    this.#zoom = factor;
    this.#page.zoom(factor, this.#bounds);
  }
  setContentProtection(): void {
    // X11 has no way to keep a window out of screen captures
  }
  startDrag(place?: (wanted: Rect) => Point): Promise<void> {
    return this.#needs.followPointer(this, place);
  }

  #passOnPageEvents(): void {
    const page = this.#page;
    page.on('document-start', () => this.emit('document-start'));
    page.on('ready', () => this.emit('ready'));
    page.on('loaded', () => this.emit('loaded'));
    page.on('load-failed', (...failure) => this.emit('load-failed', ...failure));
    page.on('page-gone', (...end) => this.emit('page-gone', ...end));
    page.on('close-request', (refuse) => this.emit('close-request', refuse));
    page.on('navigate', (url) => this.emit('navigate', url));
    page.on('new-window', (url) => this.emit('new-window', url));
    page.on('context-menu', (request) => this.emit('context-menu', request));
    page.on('accelerator', (keys) => this.emit('accelerator', keys));
    page.on('grip', (grip, at) => {
      // The window may go while it is held
      const smallest = this.#chrome.minimumSize ?? undefined;
      followGrip(this, grip, this.#needs.trackPointer(at), smallest).catch(() => undefined);
    });
    page.on('message', (text) => this.emit('message', text));
    page.once('closed', () => {
      this.#destroyed = true;
      this.#visible = false;
      this.#needs.skin?.stop();
      this.#stopHearingPresses();
      this.#desktop.stop();
      this.emit('closed');
    });
  }

  /** A page that never has the focus cannot lose it either, and would leave its menu open. */
  #pressed(at: Point): void {
    if (!this.#visible || this.focused || holds(this.#desktop.bounds, at)) return;
    this.evaluate("dispatchEvent(new Event('blur'))").catch(() => undefined);
  }

  #boundsChanged(): void {
    const before = this.#announcedBounds;
    this.#bounds = this.#announcedBounds = toPage(this.#desktop.bounds, this.#needs.scale);
    if (!samePlace(before, this.#bounds)) this.emit('move');
    if (sameSize(before, this.#bounds)) return;
    if (this.#zoom !== 1) this.setZoom(this.#zoom);
    this.emit('resize');
  }

  #statesChanged(): void {
    const was = this.#was;
    const { minimized, maximized, fullScreen } = this;
    this.#was = { minimized, maximized, fullScreen };
    if (minimized !== was.minimized) this.emit(minimized ? 'minimize' : 'restore');
    if (maximized !== was.maximized) this.emit(maximized ? 'maximize' : 'unmaximize');
    if (fullScreen !== was.fullScreen) this.emit(fullScreen ? 'enter-full-screen' : 'leave-full-screen');
  }

  async #appear(): Promise<void> {
    if (this.#destroyed) return;
    const appears = !this.#visible;
    this.#visible = true;
    await this.#desktop.show();
    if (appears) this.emit('show');
  }

  #applyLimits(): void {
    const { minimumSize, resizable } = this.#chrome;
    const onScreen = (size?: Size | null) =>
      size ? toScreen({ x: 0, y: 0, ...size }, this.#needs.scale) : undefined;
    const largest = onScreen(this.#largest);
    this.#desktop.setSizeLimits({ resizable, smallest: onScreen(minimumSize), largest });
  }
}
