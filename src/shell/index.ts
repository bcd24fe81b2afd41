// What the service asks of a desktop: windows, displays, shortcuts, clipboard, tray and dialogs.
// Everything else in this folder is one way to keep this interface.
import type { EventEmitter } from 'node:events';
import type { AccessStatus } from '../shared/bridge/systemAccess.ts';
import type { ClipboardContent } from '../shared/clipboardForms.ts';
import type { StandardAction } from '../shared/windows/applicationMenu.ts';

export interface Point {
  x: number;
  y: number;
}
export interface Size {
  width: number;
  height: number;
}
/** Whole pixels; fractions are rounded before they are compared, announced or applied. */
export interface Rect extends Point, Size {}

export interface Display {
  id: string;
  bounds: Rect;
  /** `bounds` less the desktop's own panels. */
  workArea: Rect;
  primary: boolean;
  scaleFactor: number;
}

export type WindowKind = 'normal' | 'toolbar' | 'notification' | 'panel';
export type WindowLevel = 'none' | 'floating' | 'pop-up-menu' | 'screen-saver';

/** What the user may do with a window. */
export interface WindowChrome {
  resizable: boolean;
  minimizable: boolean;
  maximizable: boolean;
  closable: boolean;
  fullscreenable: boolean;
  /** Null: as small as the desktop lets it become. */
  minimumSize: Size | null;
}

export interface WindowSpec {
  /** Path and query of the page, below the private origin. */
  path: string;
  /** By which the desktop's own tools tell it from the application's other windows. */
  name?: string;
  /** macOS: the page reaches up to the window's edge, and the window's own buttons lie over it, here. */
  buttonsOverPage?: Point;
  bounds?: Rect;
  minSize?: Size;
  maxSize?: Size;
  transparent?: boolean;
  /** Painted before the page has a colour of its own: `#rrggbb`, or with two more digits for the alpha. */
  background?: string;
  focusable?: boolean;
  resizable?: boolean;
  /** The user moves it by what its page marks as a title bar, and resizes it by its edges. */
  hasGrips?: boolean;
  inTaskbar?: boolean;
  level?: WindowLevel;
  allWorkspaces?: boolean;
  /** On Linux the desktop's own way decides for a window with a level. */
  kind?: WindowKind;
  /** Windows are opened hidden; `true` shows this one as soon as its page is loaded. */
  show?: boolean;
}

export type PageGoneReason = 'crashed' | 'killed' | 'oom' | 'clean-exit';

export interface ContextMenuRequest extends Point {
  selectedText: string;
  editable: boolean;
}

export type EditCommand = 'cut' | 'copy' | 'paste' | 'selectAll';

export interface ShellWindowEvents {
  show: [];
  hide: [];
  minimize: [];
  restore: [];
  maximize: [];
  unmaximize: [];
  'enter-full-screen': [];
  'leave-full-screen': [];
  move: [];
  resize: [];
  focus: [];
  blur: [];
  /** A new document begins; none of its scripts has run yet. */
  'document-start': [];
  /** The page's first paint. */
  ready: [];
  loaded: [];
  'load-failed': [code: number, text: string, url: string];
  'page-gone': [reason: PageGoneReason, exitCode: number];
  /** The user or the window manager wants it closed; it closes unless `refuse` is called at once. */
  'close-request': [refuse: () => void];
  closed: [];
  /** The page wanted to leave for an address outside the private origin. It stays. */
  navigate: [url: string];
  /** The page wanted a new window for this address. There is none. */
  'new-window': [url: string];
  'context-menu': [request: ContextMenuRequest];
  /** A command key that the page has not used, as in "Ctrl+W". */
  accelerator: [keys: string];
  /** One text that the page handed to its port. They arrive in the order of sending. */
  message: [text: string];
}

export interface ShellWindow extends EventEmitter<ShellWindowEvents> {
  readonly id: number;
  /** The X11 window, for programs that work on windows of others. */
  readonly nativeId: number;
  readonly destroyed: boolean;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly fullScreen: boolean;
  readonly onAllWorkspaces: boolean;
  readonly chrome: Readonly<WindowChrome>;
  readonly loading: boolean;
  readonly crashed: boolean;
  readonly url: string;

  reload(): Promise<void>;
  /** Runs one expression in the page and answers its plain value. */
  evaluate<Value>(expression: string): Promise<Value>;
  /** Where the `File` lies that this expression names in the page (`DOM.getFileInfo`). Empty for one the page made itself. */
  filePath(expression: string): Promise<string>;
  /**
   * Hands a text to the page's port, in order. Texts for a document that has not started yet are dropped. One of a
   * hundred megabytes breaks the browser's pipe, so long ones go in pieces.
   */
  post(text: string): void;

  /** Shows it and gives it the focus. */
  show(): Promise<void>;
  showInactive(): Promise<void>;
  hide(): Promise<void>;
  focus(): void;
  /** Answers how to give it the focus later, unless the user types in another program by then. */
  focusLater(): () => void;
  /** Gives the focus back to the program that had it. */
  blur(): void;
  /** Puts it above its siblings without giving it the focus. */
  raise(): void;
  /** Asks first (`close-request`). */
  close(): void;
  destroy(): void;
  minimize(): void;
  maximize(): void;
  unmaximize(): void;
  restore(): void;
  setFullScreen(on: boolean): void;

  /** Position and size are known at any moment, so reading them never waits. */
  getBounds(): Rect;
  /** The bounds it returns to when it is neither maximised, minimised nor full screen. */
  getNormalBounds(): Rect;
  /** One that is maximised or full screen leaves that state first. */
  setBounds(bounds: Rect): Promise<void>;
  setChrome(change: Partial<WindowChrome>): void;
  setLevel(level: WindowLevel): void;
  setFocusable(on: boolean): void;
  setInTaskbar(on: boolean): void;
  setAllWorkspaces(on: boolean): void;
  /** Whether the user would have to change the workspace to see it. */
  isOnOtherWorkspace(): Promise<boolean>;
  /**
   * Which part takes the pointer: `null` the whole window, `[]` none of it. After `null`, a page without the focus hears
   * `blur` when a button is pressed outside of its window.
   */
  setInputRegion(region: Rect[] | null): void;
  /** A menu over the page; `at` counts from the window's corner, as a `context-menu` event does. One level, no keys. */
  popUpMenu(items: readonly MenuItem[], at: Point): void;
  /** Does to the focused field or the selection what the keys of that command would. */
  edit(command: EditCommand): void;
  /** Magnifies this window's page alone. */
  setZoom(factor: number): void;
  /** Hides it from screen capture. No effect on X11. */
  setContentProtection(on: boolean): void;
  /**
   * Follows the pointer until its button is up: a frameless window is moved by its page. `place` may answer another
   * place than the one under the pointer.
   */
  startDrag(place?: (wanted: Rect) => Point): Promise<void>;
}

export interface Displays extends EventEmitter<{ changed: [] }> {
  all(): Display[];
  primary(): Display;
  nearest(point: Point): Display;
  matching(bounds: Rect): Display;
  cursor(): Promise<Point>;
  /** What it shows now, in the screen's own pixels: blue, green, red and a fourth byte that means nothing. */
  capture(display: Display): Promise<Size & { bgra: Uint8Array }>;
}

export interface Shortcuts {
  /** False when another program holds the key, or when the text names no key that can be held (modifiers alone). */
  register(accelerator: string, down: () => void, up?: () => void): Promise<boolean>;
  unregister(accelerator: string): void;
  unregisterAll(): void;
  isRegistered(accelerator: string): boolean;
}

export type { ClipboardContent };
export type Selection = 'clipboard' | 'primary';

/** A program that has fetched what stands on the clipboard, or has taken it over and may hand that on. */
export interface ClipboardVisitor {
  /** Undefined for one that runs on another machine. */
  process: number | undefined;
  /** Of its process. Empty where that is not known. */
  name: string;
  /** The window manager comes for a copy of its own, and under Wayland for all programs that do not speak X11. */
  isDesktop: boolean;
}

export interface Clipboard {
  /** Media types that the owner offers. */
  formats(from?: Selection): Promise<string[]>;
  readText(from?: Selection): Promise<string>;
  /** In all its forms, as far as their program hands them out within a moment. */
  read(from?: Selection): Promise<ClipboardContent>;
  write(content: ClipboardContent, to?: Selection): Promise<void>;
  /** Between what was copied before and what is copied from here on. */
  moment(): Promise<number>;
  /**
   * For a text on its way into another program: clipboard histories go on seeing what stood there before. Fails where
   * somebody has copied something since that moment, which would be lost. Answers whether another program had to let go.
   */
  lend(text: string, before: ClipboardContent, since?: number): Promise<boolean>;
  clear(of?: Selection): Promise<void>;
  /** Nobody offers anything there, not even a program that is slow to say what. */
  isAbandoned(): Promise<boolean>;
  /** Whether what was last written still stands there. */
  isOurs(): Promise<boolean>;
  /** Calls back whenever a program fetches what was last written. Null is one that has gone again at once. */
  onFetched(run: (visitor: Promise<ClipboardVisitor | null>) => void): void;
  /** Settles when the desktop has asked in which forms this is offered, as it does to hand it on, or after the time. */
  untilNoticed(selection: Selection, limitMs: number): Promise<void>;
  /**
   * Settles when no program is in the middle of reading it. False: one still was after the time. A page that works all the
   * while, and comes to its paste only then, gets `busyMs` more.
   */
  untilRead(limitMs: number, busyMs?: number): Promise<boolean>;
  /** Of this X11 window, as the display server knows it: a program in a sandbox has another number for itself. */
  processOf(nativeId: number): Promise<number | undefined>;
  /** Whether it was the program of this X11 window that took the clipboard from us. True where nobody can tell. */
  wasTakenBy(nativeId: number): Promise<boolean>;
  /** Settles when the program of this X11 window has got through the keys pressed before, or after the time. */
  untilAnswered(nativeId: number, limitMs: number): Promise<void>;
  /** What the program of this X11 window has marked. Null where that is another one's, or nobody's. */
  readMarkedIn(nativeId: number): Promise<string | null>;
}

export interface MenuItem {
  label?: string;
  separator?: boolean;
  enabled?: boolean;
  checked?: boolean;
  click?(): void;
  items?: MenuItem[];
}

/** What the system offers by itself (`standard`) has its words and keys, unless others are given. */
export interface MenuBarItem extends Pick<MenuItem, 'label' | 'separator' | 'click'> {
  standard?: StandardAction;
  accelerator?: string;
  items?: readonly MenuBarItem[];
}

export interface TrayImage {
  /** A PNG, or an ICO on Windows. */
  data: Uint8Array;
  /** macOS: only its alpha counts, as the menu bar gives it a colour. */
  isTemplate?: boolean;
  /** Where it lies. macOS takes the sharper ones beside it (`@2x`, `@3x`) for denser displays. */
  path?: string;
}

export interface Tray extends EventEmitter<{ click: [] }> {
  /** Whether a tray is there to show it. */
  readonly isShown: boolean;
  setMenu(items: MenuItem[]): void;
  setToolTip(text: string): void;
  close(): void;
}

export interface MessageBox {
  kind?: 'info' | 'warning' | 'error' | 'question';
  title?: string;
  message: string;
  detail?: string;
  buttons?: string[];
  defaultButton?: number;
  /** Answered when the box is closed without a choice. */
  cancelButton?: number;
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface OpenDialog {
  title?: string;
  folder?: boolean;
  multiple?: boolean;
  startAt?: string;
  filters?: FileFilter[];
}
export interface SaveDialog {
  title?: string;
  startAt?: string;
  filters?: FileFilter[];
}

export interface Dialogs {
  /** The index of the chosen button. */
  message(box: MessageBox, parent?: ShellWindow): Promise<number>;
  /** Null when the user cancelled, or when this desktop has no file dialog. */
  open(dialog: OpenDialog, parent?: ShellWindow): Promise<string[] | null>;
  save(dialog: SaveDialog, parent?: ShellWindow): Promise<string | null>;
}

export interface GraphicsAdapter {
  vendorId: number;
  deviceId: number;
  name: string;
  active: boolean;
}

/** The one connection through which all pages record and play. */
export interface PageSound {
  /** The process under which the sound server knows it; null before a page has used it. */
  processId(): Promise<number | null>;
  /** Ends every running recording of a page; the next one gets a new connection. */
  reconnect(): Promise<void>;
}

/** What macOS and Windows tell of the entry under which they start a program at login. */
export interface LoginItemSettings {
  /** It is there and starts the program with exactly the arguments that were asked about. */
  registered: boolean;
  /** Windows: it starts the program, with whatever arguments. False when the user has switched it off in the system. */
  willLaunch?: boolean;
  /** macOS: it waits until the user allows it. */
  requiresApproval?: boolean;
  /** macOS: it has started this process. */
  openedAtLogin?: boolean;
}

export interface LoginItems {
  read(args: readonly string[]): LoginItemSettings;
  /** An entry that is there already is replaced. */
  write(enabled: boolean, args: readonly string[]): void;
}

/** What only macOS or Windows guard or keep. Where a system guards nothing, everything is allowed. */
export interface OperatingSystem {
  /** Whether this application may press keys in others. With `prompt` the system may ask the user. */
  isAccessibilityTrusted(prompt: boolean): boolean;
  readAccess(to: 'microphone' | 'screen'): AccessStatus;
  /** The system asks the user, the first time only. */
  askForMicrophone(): Promise<boolean>;
  setDockIcon(visible: boolean): void;
  /** Where a menu bar belongs to the application and not to its windows. */
  setApplicationMenu?(menus: readonly MenuBarItem[]): void;
  /** A value for a setting that macOS keeps for this application, as long as that has none. */
  registerDefault?(key: string, value: number): void;
  /** Missing on Linux, whose desktops start what lies in a folder. */
  loginItemsOf?(command: readonly string[]): LoginItems;
  /** macOS: hears when the user turns to the application, by its icon in the Dock too. Answers how to stop listening. */
  followActivation?(listener: () => void): () => void;
  /** Where the system tells of applications that start and end. Answers how to stop listening. */
  followApplications?(listener: (bundleId: string, isRunning: boolean) => void): () => void;
}

export interface ShellEvents {
  /** A window was made; its first document has not started, so no message of it is missed. */
  opened: [window: ShellWindow];
  /** The user started the program again; its arguments. */
  'second-launch': [argv: string[]];
  /** macOS: the user turned to the application, perhaps while it had no window. */
  activate: [];
  /** The browser ended on its own; every window is gone. */
  gone: [];
}

export interface Shell extends EventEmitter<ShellEvents> {
  readonly windows: readonly ShellWindow[];
  readonly displays: Displays;
  readonly shortcuts: Shortcuts;
  readonly clipboard: Clipboard;
  readonly dialogs: Dialogs;
  readonly sound: PageSound;
  readonly system: OperatingSystem;
  /** Answers once the window is made. Its first document has not started, so no event of it is missed; `loaded` follows. */
  open(spec: WindowSpec): Promise<ShellWindow>;
  /** Takes on a good part of the next `open`, which is then quicker. */
  prepareWindow(): void;
  /**
   * Null without a session bus. Where the tray itself starts later, the icon appears with it. macOS and Windows keep
   * the icon's place under `identity`.
   */
  createTray(image: TrayImage, title: string, identity?: string): Promise<Tray | null>;
  /** An item of the pages' persistent storage, null when it is missing. */
  storageItem(key: string): Promise<string | null>;
  /** Empties all that the pages have stored, and its files. What they store afterwards is lost with the next start. */
  clearStorage(): Promise<void>;
  graphics(): Promise<GraphicsAdapter[]>;
  /** Tells whether the desktop shows everything in another size than our windows, which keep theirs: now and after each change. */
  followScale(tell: (isOther: boolean) => void): void;
  openExternal(url: string): Promise<void>;
  openPath(path: string): Promise<boolean>;
  revealPath(path: string): Promise<boolean>;
  quit(): Promise<void>;
}

export interface PageRequest {
  url: URL;
  method: string;
  headers: Record<string, string>;
  /** First and last byte asked for; the last may be open. */
  range?: [first: number, last?: number];
  body?: Buffer;
}
export interface PageResponse {
  status: number;
  headers?: Record<string, string>;
  /** Up to 50 MB. Players take a large file in ranges, and ask on however little they get. */
  body?: Uint8Array | string;
}

export interface ShellOptions {
  /** Holds the browser's profile and the lock of the single instance. */
  userData: string;
  /** Under which macOS and Windows know the application. */
  applicationId?: string;
  /** A PNG of 256 by 256 pixels, for window switchers and panels. */
  icon?: Uint8Array;
  /** The private origin that all pages come from, `https://app.orvane.localhost`. */
  origin: string;
  /** Answers every request of a page below the private origin. */
  serve(request: PageRequest): PageResponse | Promise<PageResponse>;
  /** Answers requests to other addresses that the settings allow; null refuses. Navigation never gets here. */
  forward?(request: PageRequest): Promise<PageResponse | null>;
  /** Further switches for the browser. Tests feed a sound file as the microphone with them. */
  browserArguments?: string[];
  log?: (message: string, details?: unknown) => void;
  /** Called once this process holds the lock and waits for the browser to start: the time for work without windows. */
  onBrowserStarting?(): void;
}

/** Null: another instance runs and has been handed `argv`. */
export type CreateShell = (options: ShellOptions, argv: string[]) => Promise<Shell | null>;

// The bus of a Linux desktop, for what the service settles with the desktop itself.
export {
  askPortal,
  introduceApplication,
  PORTAL,
  PORTAL_PATH,
  type PortalOptions,
  portalToken,
} from './freedesktop/portal.ts';
export {
  askOnce,
  type BusOptions,
  type Call,
  hasScreenReader,
  readProperty,
  SessionBus,
} from './freedesktop/sessionBus.ts';
export { untilAtRest } from './programAtWork.ts';
