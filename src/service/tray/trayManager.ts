import type { EventEmitter } from 'node:events';
import { readFile } from 'node:fs/promises';
import { PRODUCT_NAME } from '../../shared/brand.ts';
import type { Logger } from '../../shared/logger.ts';
import type { Platform } from '../../shared/platform.ts';
import type { Translate } from '../../shared/translate.ts';
import type { MenuItem, OperatingSystem, Shell, ShellEvents, Tray, TrayImage } from '../../shell/index.ts';
import type { PressDispatch } from '../hotkeys/dispatch/pressDispatch.ts';
import { findApplicationIcon } from '../windows/applicationIcon.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { MACOS_TRAY_POSITION_KEY } from './trayIdentity.ts';

export interface TrayManagerNeeds extends Pick<OperatingSystem, 'registerDefault'> {
  platform: Platform;
  shell: Pick<Shell, 'createTray'> & Pick<EventEmitter<ShellEvents>, 'on'>;
  windows: Pick<WindowManager, 'pill' | 'controlPanel' | 'input'>;
  presses: Pick<
    PressDispatch,
    'sendStartDictation' | 'sendStopDictation' | 'sendOpenAssistantPanel' | 'startManualMeeting'
  >;
  translate: Translate;
  logger: Logger;
  quit(): void;
  /** Under what the system remembers the icon, where it does. */
  identity?: string | undefined;
  findIcon?(fileName: string): string | null;
}

/** Windows scales an ICO better, and a Mac colours a template to suit its menu bar. */
const ICON_FILES: Readonly<Record<Platform, string>> = {
  darwin: 'iconTemplate.png',
  win32: 'icon.ico',
  linux: 'icon.png',
};
/** A black dot, for an installation that has lost its icon. */
const FALLBACK_ICON = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAABAAAAAQCAYAAAAf8/9hAAAAaUlEQVQ4y82T2wnAMAhFTzqEywU6RebJWGac9MdCSOnD1o9eEEG8F5/wVwhQAAW6+WLxW2QjnVn+Qr4UkYfk3QRgGQRW55wO+eqsQAHSINBfbCuNLTQnuc0zqE6BGrKF0DsIucSQX3BhA0aUUccFpjNgAAAAAElFTkSuQmCC',
  'base64',
);

/** The icon in the desktop's tray: the way to dictate, to find a hidden window and to quit without opening one. */
export class TrayManager {
  readonly #needs: TrayManagerNeeds;
  #tray: Tray | null = null;
  #shownTexts = '';
  #isMeetingRecorded = false;

  constructor(needs: TrayManagerNeeds) {
    this.#needs = needs;
    const update = () => this.updateTrayMenu();
    needs.windows.input.on('changed', update);
    needs.shell.on('opened', (window) => {
      for (const change of ['show', 'hide', 'minimize', 'restore', 'closed'] as const) {
        window.on(change, update);
      }
    });
  }

  /** Whether the user finds the icon. Other systems than Linux always have a place for it. */
  get isShown(): boolean {
    return this.#needs.platform !== 'linux' || this.#tray?.isShown === true;
  }

  /** A desktop without a tray is no failure: the application then runs without the icon. */
  async createTray(): Promise<void> {
    const { platform, shell, registerDefault, logger, identity } = this.#needs;
    try {
      registerDefault?.(MACOS_TRAY_POSITION_KEY, 0);
      this.#tray = await shell.createTray(await this.#loadTrayIcon(), PRODUCT_NAME, identity);
    } catch (error) {
      logger.error('Error creating tray icon:', error);
    }
    // On macOS a click opens the menu
    if (platform !== 'darwin') this.#tray?.on('click', () => void this.#clicked());
    this.updateTrayMenu();
  }

  readonly setMeetingRecorded = (isRecorded: boolean): void => {
    this.#isMeetingRecorded = isRecorded;
    this.updateTrayMenu();
  };

  /** The desktop may show the menu at any moment, so it is renewed as soon as one of its texts changes. */
  updateTrayMenu(): void {
    if (!this.#tray) return;
    const toolTip = this.#needs.translate('tray.tooltip');
    const menu = this.#buildContextMenuTemplate();
    const texts = [toolTip, ...menu.map(({ label }) => label)].join('\n');
    if (texts === this.#shownTexts) return;
    this.#shownTexts = texts;
    this.#tray.setToolTip(toolTip);
    this.#tray.setMenu(menu);
  }

  async #loadTrayIcon(): Promise<TrayImage> {
    const { platform, logger, findIcon = findApplicationIcon } = this.#needs;
    const isTemplate = platform === 'darwin';
    const path = findIcon(ICON_FILES[platform]);
    const data = path && (await readFile(path).catch(() => null));
    if (data) return { data, path, isTemplate };
    logger.error('Could not find tray icon in any expected location');
    return { data: FALLBACK_ICON, isTemplate };
  }

  #buildContextMenuTemplate(): MenuItem[] {
    const { windows, presses, translate, logger, quit } = this.#needs;
    const entry = (key: string, click: () => void): MenuItem => ({ label: translate(key), click });
    const showsPill = windows.pill.isDictationPanelVisible();
    return [
      windows.input.isDictating()
        ? entry('app.commandMenu.stopListening', () => presses.sendStopDictation())
        : entry('app.commandMenu.startListening', () => presses.sendStartDictation()),
      entry('app.commandMenu.askAssistant', () => presses.sendOpenAssistantPanel()),
      entry(
        this.#isMeetingRecorded ? 'notes.meetingPill.returnToNote' : 'app.commandMenu.startMeetingRecording',
        () => void presses.startManualMeeting(),
      ),
      { separator: true },
      entry(showsPill ? 'tray.toggleDictation.hide' : 'tray.toggleDictation.show', () => this.#togglePill()),
      entry(
        this.#isControlPanelVisible ? 'tray.hideControlPanel' : 'tray.openControlPanel',
        () => void this.#toggleControlPanelFromTray(),
      ),
      { separator: true },
      entry('tray.quit', () => {
        logger.info('Quitting app via tray menu');
        quit();
      }),
    ];
  }

  #togglePill(): void {
    const { pill } = this.#needs.windows;
    if (pill.isDictationPanelVisible()) pill.hideDictationPanel();
    else pill.showDictationPanel({ focus: true, reposition: true });
  }

  get #isControlPanelVisible(): boolean {
    const { window } = this.#needs.windows.controlPanel;
    return window?.visible === true && !window.minimized;
  }

  /** On another workspace the window is open, but not to be seen. */
  async #clicked(): Promise<void> {
    const { controlPanel } = this.#needs.windows;
    if (await controlPanel.window?.isOnOtherWorkspace()) controlPanel.window?.focus();
    else await this.#toggleControlPanelFromTray();
  }

  async #toggleControlPanelFromTray(): Promise<void> {
    const { windows, logger } = this.#needs;
    const { controlPanel } = windows;
    if (this.#isControlPanelVisible) return controlPanel.hideControlPanelToTray();
    try {
      await controlPanel.createControlPanelWindow();
    } catch (error) {
      logger.error('Failed to open control panel:', error);
    }
  }
}
