/*
 * Offers one tray icon on the session bus and keeps the desktop's watcher informed of it. The
 * constructor already serves the icon and its menu, but nothing is announced until `start` has
 * run. After that the tray pulls: a change is stored and signalled, and the tray reads the new
 * value through the served properties. `close` stops the connection that was handed in, so
 * whatever else uses it ends too.
 */
import { EventEmitter } from 'node:events';
import type { MenuItem, Tray } from '../index.ts';
import { decodePng } from '../png.ts';
import { readProperty, type SessionBus } from './sessionBus.ts';
import { TrayMenu } from './trayMenu.ts';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const WATCHER_PATH = '/StatusNotifierWatcher';
const INTERFACE = 'org.kde.StatusNotifierItem';
const PATH = '/StatusNotifierItem';
const MENU_PATH = '/MenuBar';

/** An icon in the desktop's tray, by the protocol that all current trays speak. */
export class TrayIcon extends EventEmitter<{ click: [] }> implements Tray {
  readonly #bus: SessionBus;
  readonly #menu: TrayMenu;
  readonly #title: string;
  readonly #icon: Uint8Array;
  #toolTip: string;
  #isShown = false;

  constructor(bus: SessionBus, icon: Uint8Array, title: string) {
    super();
    this.#bus = bus;
    this.#icon = icon;
    this.#title = title;
    this.#toolTip = title;
    this.#menu = new TrayMenu(bus, MENU_PATH);
    this.#serve();
  }

  /** Appears in the tray; one that starts later, or again, is told again. */
  async start(): Promise<void> {
    // Listening begins before the first registration, so a watcher that starts in between is not
    // missed. The body holds the name, its old owner and its new one; the last is empty when the
    // watcher has gone, which leaves the icon marked as not shown.
    await this.#bus.listen('org.freedesktop.DBus', 'NameOwnerChanged', ({ body: [name, , owner] }) => {
      if (name !== WATCHER) return;
      this.#isShown = false;
      if (owner) void this.#register();
    });
    // A host can come or go while the watcher stays. The registration still holds then, so only
    // the answer to `isShown` is fetched anew.
    for (const change of ['Registered', 'Unregistered']) {
      await this.#bus.listen(WATCHER, `StatusNotifierHost${change}`, () => void this.#look());
    }
    await this.#register();
  }

  get isShown(): boolean {
    return this.#isShown;
  }

  setMenu(items: MenuItem[]): void {
    this.#menu.set(items);
  }

  setToolTip(text: string): void {
    // Stored before the signal goes out, because the tray answers that signal by reading the
    // property.
    this.#toolTip = text;
    this.#bus.emit(PATH, INTERFACE, 'NewToolTip');
  }

  close(): void {
    this.#bus.stop();
  }
  stop(): void {
    this.close();
  }

  async #register(): Promise<void> {
    const call = { destination: WATCHER, path: WATCHER_PATH, interface: WATCHER };
    await this.#bus
      .call({ ...call, member: 'RegisterStatusNotifierItem', signature: 's', body: [this.#bus.name] })
      .catch(() => undefined); // no tray runs at present
    await this.#look();
  }

  /** The watcher only keeps the list of icons; whoever draws them calls itself its host. */
  async #look(): Promise<void> {
    const watcher = { destination: WATCHER, path: WATCHER_PATH, interface: WATCHER };
    const hasHost = readProperty(this.#bus, watcher, 'IsStatusNotifierHostRegistered');
    // A failed call, as when no watcher runs, counts as no host.
    this.#isShown = (await hasHost.catch(() => false)) === true;
  }

  #serve(): void {
    const variant = (signature: string, value: unknown) => this.#bus.variant(signature, value);
    const click = () => {
      this.emit('click');
      return [];
    };
    // A method's `run` returns the list of its answers, so one without any returns an empty list,
    // to match the empty signature.
    const nothing = { answers: '', run: () => [] };
    // Properties are functions, so each read sees the present state, such as the latest tooltip.
    this.#bus.serve(PATH, {
      interface: INTERFACE,
      properties: {
        Category: () => variant('s', 'ApplicationStatus'),
        Id: () => variant('s', this.#title.toLowerCase()),
        Title: () => variant('s', this.#title),
        Status: () => variant('s', 'Active'),
        WindowId: () => variant('i', 0),
        ItemIsMenu: () => variant('b', false),
        Menu: () => variant('o', MENU_PATH),
        IconName: () => variant('s', ''),
        IconPixmap: () => variant('a(iiay)', [networkPixels(this.#icon)]),
        ToolTip: () => variant('(sa(iiay)ss)', ['', [], this.#toolTip, '']),
      },
      methods: {
        Activate: { answers: '', run: click },
        SecondaryActivate: nothing,
        ContextMenu: nothing,
        Scroll: nothing,
      },
    });
  }
}

/** Width, height and the pixels as alpha, red, green, blue. */
function networkPixels(png: Uint8Array): [number, number, Buffer] {
  // `swap32` reverses every four bytes: an opaque red pixel, 0, 0, 255, 255 as blue, green, red,
  // alpha, becomes 255, 255, 0, 0.
  const { width, height, bgra } = decodePng(Buffer.from(png));
  return [width, height, bgra.swap32()];
}
