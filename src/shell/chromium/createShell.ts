import { EventEmitter } from 'node:events';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { Scope } from '../../shared/async/scope.ts';
import type {
  Clipboard,
  CreateShell,
  Dialogs,
  GraphicsAdapter,
  Shell,
  ShellEvents,
  ShellOptions,
  ShellWindow,
  Tray,
  WindowSpec,
} from '../index.ts';
import { singleInstance } from '../singleInstance.ts';
import { X11Displays } from '../x11/displays.ts';
import { FocusHistory } from '../x11/focusHistory.ts';
import { followPointer } from '../x11/pointer.ts';
import { XServer } from '../x11/server.ts';
import { X11Shortcuts } from '../x11/shortcuts.ts';
import { BrowserProcess } from './browserProcess.ts';
import { endOrphan } from './orphan.ts';
import { PrivateOrigin } from './privateOrigin.ts';
import { WindowOpener } from './windowOpener.ts';

/** Windows that show pages of one Chromium, on a desktop that speaks X11. */
export const createShell: CreateShell = async (options, argv) => {
  await mkdir(options.userData, { recursive: true });
  const launches: string[][] = [];
  let launched = (again: string[]) => void launches.push(again);
  const instance = await singleInstance(options.userData, argv, (again) => launched(again));
  if (!instance) return null;
  const scope = new Scope();
  scope.own(instance);
  try {
    const shell = await ChromiumShell.start(options, scope);
    launched = (again) => void shell.emit('second-launch', again);
    setImmediate(() => launches.forEach(launched));
    return shell;
  } catch (failure) {
    await scope.stop();
    throw failure;
  }
};

class ChromiumShell extends EventEmitter<ShellEvents> implements Shell {
  readonly #scope: Scope;
  readonly #browser: BrowserProcess;
  readonly #opener: WindowOpener;
  readonly #windows: Set<ShellWindow>;
  #quitting = false;

  private constructor(
    scope: Scope,
    browser: BrowserProcess,
    opener: WindowOpener,
    windows: Set<ShellWindow>,
    readonly displays: X11Displays,
    readonly shortcuts: X11Shortcuts,
  ) {
    super();
    this.#scope = scope;
    this.#browser = browser;
    this.#opener = opener;
    this.#windows = windows;
    browser.pipe.browser.once('detached', () => {
      if (!this.#quitting) this.emit('gone');
    });
  }

  static async start(options: ShellOptions, scope: Scope): Promise<ChromiumShell> {
    const { userData, origin, browserArguments = [] } = options;
    const profile = join(userData, 'browser');
    await endOrphan(profile);
    const browser = scope.own(new BrowserProcess(profile, browserArguments));
    const server = scope.own(await XServer.connect());
    const scale = 1;
    const windows = new Set<ShellWindow>();
    const focus = new FocusHistory(server, (id) => [...windows].some(({ nativeId }) => nativeId === id));
    const opener = scope.own(
      new WindowOpener({
        server,
        browser,
        origin,
        scale,
        returnFocus: () => focus.giveBack(),
        followPointer: (window) => followPointer(server, window, scale),
      }),
    );
    const privateOrigin = new PrivateOrigin({
      ...options,
      browser: browser.pipe.browser,
      pageOf: (token) => opener.pageOf(token),
      onForeignNavigation: (frameId, url) => opener.foreignNavigation(frameId, url),
    });
    const [displays] = await Promise.all([
      X11Displays.read(server, scale),
      opener.start(),
      privateOrigin.start(),
      browser.pipe.browser.send('Browser.grantPermissions', {
        origin,
        permissions: ['audioCapture', 'clipboardReadWrite', 'clipboardSanitizedWrite', 'notifications'],
      }),
    ]);
    scope.own(displays);
    return new ChromiumShell(scope, browser, opener, windows, displays, new X11Shortcuts(server));
  }

  get windows(): readonly ShellWindow[] {
    return [...this.#windows];
  }
  get clipboard(): Clipboard {
    throw new Error('not built yet');
  }
  get dialogs(): Dialogs {
    throw new Error('not built yet');
  }

  async open(spec: WindowSpec): Promise<ShellWindow> {
    const window = await this.#opener.open(spec);
    this.#windows.add(window);
    window.once('closed', () => this.#windows.delete(window));
    this.emit('opened', window);
    return window;
  }

  popUpMenu(): void {}
  async createTray(): Promise<Tray | null> {
    return null;
  }
  async storageItem(): Promise<string | null> {
    return null;
  }
  async graphics(): Promise<GraphicsAdapter[]> {
    return [];
  }
  async openExternal(): Promise<void> {}
  async openPath(): Promise<boolean> {
    return false;
  }
  async revealPath(): Promise<boolean> {
    return false;
  }

  async quit(): Promise<void> {
    this.#quitting = true;
    await this.#scope.stop();
  }
}
