// A desktop for tests: it does at once what it is told, and keeps what a test wants to see.
import { EventEmitter } from 'node:events';
import { clamp } from '../../../shared/clamp.ts';
import type {
  Dialogs,
  Display,
  Displays,
  MessageBox,
  Point,
  Rect,
  ShellEvents,
  ShellWindow,
  ShellWindowEvents,
  WindowChrome,
  WindowLevel,
  WindowSpec,
} from '../../../shell/index.ts';
import { chromeOf } from '../../../shell/windowChrome.ts';
import type { Push } from '../../core/hub/hub.ts';

const nothing = () => undefined;

/**
 * Starts hidden and loading; a test calls finishLoading when the page should arrive. Setters
 * without an event only keep the value for the test to read.
 */
export class FakeWindow extends EventEmitter<ShellWindowEvents> implements ShellWindow {
  readonly id: number;
  readonly nativeId: number;
  readonly spec: WindowSpec;
  url: string;
  destroyed = false;
  visible = false;
  focused = false;
  minimized = false;
  maximized = false;
  fullScreen = false;
  onAllWorkspaces: boolean;
  /**
   * Set by tests: this one is what isOnOtherWorkspace answers, the next one makes a focus prepared
   * by focusLater come to nothing.
   */
  isElsewhere = false;
  isTypedElsewhere = false;
  chrome: WindowChrome;
  loading = true;
  crashed = false;
  level: WindowLevel;
  /**
   * Null lets the whole window take the pointer, an empty list lets none of it.
   */
  inputRegion: Rect[] | null = null;
  contentProtected = false;
  reloads = 0;
  #bounds: Rect;

  constructor(id: number, spec: WindowSpec) {
    super();
    this.id = id;
    this.nativeId = id;
    this.spec = spec;
    this.url = spec.path;
    this.level = spec.level ?? 'none';
    this.onAllWorkspaces = spec.allWorkspaces ?? false;
    this.chrome = chromeOf(spec);
    this.#bounds = spec.bounds ?? { x: 0, y: 0, width: 800, height: 600 };
  }

  /** The page has come: its first paint, then everything else. */
  finishLoading(): void {
    this.loading = false;
    this.emit('ready');
    this.emit('loaded');
  }

  /**
   * Neither sets loading nor emits 'loaded'. A test that wants the page back calls finishLoading
   * again.
   */
  async reload(): Promise<void> {
    this.reloads += 1;
    this.crashed = false;
  }
  evaluate = () => Promise.reject(new Error('This window has no page'));
  filePath = async () => '';
  post = nothing;

  async show(): Promise<void> {
    // The await puts the focus one step later: without awaiting show, a caller finds the window
    // visible but not yet focused.
    await this.showInactive();
    this.focus();
  }
  async showInactive(): Promise<void> {
    this.visible = true;
    this.emit('show');
  }
  async hide(): Promise<void> {
    this.visible = false;
    this.emit('hide');
  }
  focus(): void {
    this.focused = true;
    this.emit('focus');
  }
  /**
   * The flag is read when the returned function runs, not when it is made, so a test can change it
   * in between.
   */
  focusLater = () => () => {
    if (!this.isTypedElsewhere) this.focus();
  };
  blur(): void {
    this.focused = false;
    this.emit('blur');
  }
  raise = nothing;
  close(): void {
    let refused = false;
    // Listeners run within emit, so a refusal counts only if it is given before they return.
    this.emit('close-request', () => {
      refused = true;
    });
    if (!refused) this.destroy();
  }
  /**
   * Asks nobody, unlike close. The state changes first, so listeners of 'closed' already find the
   * window destroyed.
   */
  destroy(): void {
    this.destroyed = true;
    this.visible = false;
    this.emit('closed');
  }
  minimize(): void {
    this.minimized = true;
    this.emit('minimize');
  }
  maximize(): void {
    this.maximized = true;
    this.emit('maximize');
  }
  unmaximize(): void {
    this.maximized = false;
    this.emit('unmaximize');
  }
  restore(): void {
    this.minimized = false;
    this.emit('restore');
  }
  setFullScreen(on: boolean): void {
    this.fullScreen = on && this.chrome.fullscreenable;
  }

  getBounds = () => ({ ...this.#bounds });
  getNormalBounds = () => this.getBounds();
  /**
   * Both events come whatever has changed, even for equal bounds.
   */
  async setBounds(bounds: Rect): Promise<void> {
    this.#bounds = { ...bounds };
    this.emit('move');
    this.emit('resize');
  }
  setLevel(level: WindowLevel): void {
    this.level = level;
  }
  setInputRegion(region: Rect[] | null): void {
    this.inputRegion = region;
  }
  setContentProtection(on: boolean): void {
    this.contentProtected = on;
  }
  popUpMenu: ShellWindow['popUpMenu'] = nothing;
  edit: ShellWindow['edit'] = nothing;
  setZoom: ShellWindow['setZoom'] = nothing;
  setChrome(change: Partial<WindowChrome>): void {
    this.chrome = { ...this.chrome, ...change };
  }
  setFocusable = nothing;
  setInTaskbar = nothing;
  setAllWorkspaces(on: boolean): void {
    this.onAllWorkspaces = on;
  }
  isOnOtherWorkspace = async () => this.isElsewhere;
  /** Ends with `dropAt`. */
  startDrag(place: (wanted: Rect) => Point = (wanted) => wanted): Promise<void> {
    return new Promise((dropped) => {
      // The promise stays open until the test calls dropAt. The wanted rectangle is the present
      // size at the dropped corner, and place may correct the corner: if it keeps x at 0 or more,
      // a drop at -10, 5 lands at 0, 5.
      this.dropAt = async (corner) => {
        await this.setBounds({ ...this.#bounds, ...place({ ...this.#bounds, ...corner }) });
        dropped();
      };
    });
  }
  dropAt: (corner: Point) => Promise<void> = async () => undefined;
}

/**
 * Bounds and work area are the same, so nothing is set aside for a taskbar. Only the id 'main'
 * sets the primary flag.
 */
export const fakeDisplay = (id: string, workArea: Rect): Display => ({
  id,
  bounds: workArea,
  workArea,
  primary: id === 'main',
  scaleFactor: 1,
});

const middle = ({ x, y, width, height }: Rect): Point => ({ x: x + width / 2, y: y + height / 2 });

/**
 * Needs at least one display. The first in the list is the primary one here, whatever its flag
 * says.
 */
class FakeDisplays extends EventEmitter<{ changed: [] }> implements Displays {
  pointer: Point = { x: 100, y: 100 };
  readonly #displays: Display[];

  constructor(displays: Display[]) {
    super();
    this.#displays = displays;
  }

  all = () => this.#displays;
  primary = () => this.#displays[0] as Display;
  cursor = async () => this.pointer;
  capture = async ({ bounds: { width, height } }: Display) => ({
    width,
    height,
    bgra: new Uint8Array(width * height * 4),
  });
  matching = (bounds: Rect) => this.nearest(middle(bounds));
  nearest(point: Point): Display {
    // Distance to the closest point of the display, 0 inside it. With x from 0 to 1440, a point at
    // x 1500 and level with the display is 60 away.
    const distance = ({ bounds: { x, y, width, height } }: Display) =>
      Math.hypot(point.x - clamp(point.x, x, x + width), point.y - clamp(point.y, y, y + height));
    // On a tie the earlier display stays, for instance for a point on an edge that two share.
    return this.#displays.reduce((best, next) => (distance(next) < distance(best) ? next : best));
  }
}

/** Only the parts that windows are made of. */
export class FakeShell extends EventEmitter<ShellEvents> {
  readonly windows: FakeWindow[] = [];
  readonly displays: FakeDisplays;
  readonly boxes: MessageBox[] = [];
  readonly links: string[] = [];
  readonly dialogs: Dialogs = {
    // Answers with the new length of the list: 1 for the first box, 2 for the second.
    message: async (box) => this.boxes.push(box),
    open: async () => null,
    save: async () => null,
  };

  constructor(displays: Display[] = [fakeDisplay('main', { x: 0, y: 25, width: 1440, height: 875 })]) {
    super();
    this.displays = new FakeDisplays(displays);
  }

  async open(spec: WindowSpec): Promise<FakeWindow> {
    // Closed windows stay in the list, so ids count up from 1 and are not used again.
    const window = new FakeWindow(this.windows.length + 1, spec);
    this.windows.push(window);
    // Comes before the caller of open has the window, but after it joined the list.
    this.emit('opened', window);
    return window;
  }

  openExternal = async (url: string) => void this.links.push(url);
}

type Sent = [name: string, ...payload: unknown[]];

/** Keeps every push by member name; `page` may react to each, as a page would. */
export class PushLog implements Push {
  readonly sent: Sent[] = [];
  /**
   * Runs inside the push, after the entry is kept, so a page can answer before the sender goes on.
   * ResizeMask arms itself before it pushes and therefore hears such an answer.
   */
  page: (...sent: Sent) => void = nothing;

  broadcastToWindows: Push['broadcastToWindows'] = (name, ...payload) => this.#keep(name, ...payload);
  to: Push['to'] = (window, name, ...payload) => {
    // A push to no window or a destroyed one leaves no trace. For the others the log keeps name
    // and payload, but not which window they went to.
    if (window && !window.destroyed) this.#keep(name, ...payload);
  };

  #keep(...sent: Sent): void {
    this.sent.push(sent);
    this.page(...sent);
  }
}
