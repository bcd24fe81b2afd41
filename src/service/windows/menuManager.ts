import type { Platform } from '../../shared/platform.ts';
import type { Translate } from '../../shared/translate.ts';
import {
  actionOfKeys,
  controlPanelMenu,
  type MenuAction,
  type MenuEntry,
  mainMenu,
} from '../../shared/windows/applicationMenu.ts';
import type { MenuBarItem, OperatingSystem, ShellWindow } from '../../shell/index.ts';
import { isPackaged } from '../core/processes/applicationFolders.ts';
import type { OpenExternalUrl } from './externalUrlOpener.ts';

interface MenuManagerNeeds extends Pick<OperatingSystem, 'setApplicationMenu'> {
  platform: Platform;
  translate: Translate;
  openSettings(): void;
  openExternalUrl: OpenExternalUrl;
  /** A page that is loaded again breaks its recording off. */
  isMeetingRecorded?(): boolean;
}

/** How much the user has the panel magnified, also after the next start. */
interface KeptZoom {
  last: number;
  keep(factor: number): void;
}

const ZOOM_STEPS = [0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2];

/** A Mac shows the menus in its bar. Elsewhere the windows have none, and the control panel answers their keys. */
export class MenuManager {
  readonly #needs: MenuManagerNeeds;
  #bar: readonly MenuEntry[] = [];

  constructor(needs: MenuManagerNeeds) {
    this.#needs = needs;
  }

  /** For as long as there is no control panel. */
  setupMainMenu(): void {
    this.#showBar(mainMenu);
  }

  setupControlPanelMenu(window: ShellWindow, zoom?: KeptZoom): void {
    const { platform, setApplicationMenu } = this.#needs;
    const repository = process.env.VITE_REPOSITORY_URL;
    const menu = controlPanelMenu({ platform, packaged: isPackaged(), hasHelp: Boolean(repository) });
    if (setApplicationMenu) this.#showBar(menu);
    else this.#answerKeys(window, menu, zoom);
  }

  /** In the present language. */
  refresh(): void {
    this.#showBar(this.#bar);
  }

  #showBar(menu: readonly MenuEntry[]): void {
    this.#bar = menu;
    this.#needs.setApplicationMenu?.(menu.map((entry) => this.#write(entry)));
  }

  #write(entry: MenuEntry): MenuBarItem {
    if (entry === 'separator') return { separator: true };
    if (typeof entry === 'string') return { standard: entry };
    const label = 'title' in entry ? entry.title : this.#needs.translate(entry.label);
    if ('items' in entry) return { label, items: entry.items.map((item) => this.#write(item)) };
    const { action, accelerator } = entry;
    const keys = accelerator ? { accelerator } : {};
    if (action === 'open-settings') return { label, ...keys, click: this.#needs.openSettings };
    if (action === 'open-documentation') return { label, click: () => this.#openDocumentation() };
    return { label, ...keys, standard: action };
  }

  #openDocumentation(): void {
    // Whoever reads on has the address in the settings too
    this.#needs.openExternalUrl(`${process.env.VITE_REPOSITORY_URL}#readme`).catch(() => undefined);
  }

  #answerKeys(window: ShellWindow, menu: readonly MenuEntry[], kept?: KeptZoom): void {
    let zoom = kept && ZOOM_STEPS.includes(kept.last) ? kept.last : 1;
    if (zoom !== 1) window.setZoom(zoom);
    const zoomTo = (factor = zoom) => {
      zoom = factor;
      window.setZoom(zoom);
      kept?.keep(zoom);
    };
    // `load-failed` tells of a failure
    const reload = () => this.#needs.isMeetingRecorded?.() || window.reload().catch(() => undefined);
    const actions: Partial<Record<MenuAction, () => unknown>> = {
      'open-settings': this.#needs.openSettings,
      close: () => window.close(),
      reload,
      'force-reload': reload,
      'reset-zoom': () => zoomTo(1),
      'zoom-in': () => zoomTo(ZOOM_STEPS.find((step) => step > zoom)),
      'zoom-out': () => zoomTo(ZOOM_STEPS.findLast((step) => step < zoom)),
      'toggle-full-screen': () => window.setFullScreen(!window.fullScreen),
    };
    window.on('accelerator', (keys) => {
      const action = actionOfKeys(menu, keys);
      if (action) actions[action]?.();
    });
  }
}
