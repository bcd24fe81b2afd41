import { join } from 'node:path';
import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { delay } from '../../../shared/async/delay.ts';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { singleFlight } from '../../../shared/async/singleFlight.ts';
import type { PendingMeetingNote } from '../../../shared/bridge/meetingRecords.ts';
import type { DragResult } from '../../../shared/bridge/windowRecords.ts';
import { isWlroots } from '../../../shared/linuxSession.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { Translate } from '../../../shared/translate.ts';
import { PAGE_ENDING, PAGE_RETURNING } from '../../../shared/windows/pageEnding.ts';
import type { PageGoneReason, Shell, ShellWindow } from '../../../shell/index.ts';
import { replaceFile } from '../../core/files/replaceFile.ts';
import type { Push } from '../../core/hub/hub.ts';
import { resolveDockVisibility } from '../dockPolicy.ts';
import { isExternalBrowserUrl, type OpenExternalUrl } from '../externalUrlOpener.ts';
import type { LoadFailureDialog } from '../loadFailureDialog.ts';
import type { MenuManager } from '../menuManager.ts';
import { pageLoaded, reloadSoon, showAtLast } from '../pageLoad.ts';
import {
  CONTROL_PANEL_SIZE,
  controlPanelSpec,
  type Desktop,
  ONBOARDING_WINDOW_SIZES,
} from '../windowConfig.ts';
import { centeredBounds, dragWithinDisplays } from '../windowPosition.ts';
import { BorrowedFrames, type OnboardingFrame } from './borrowedFrames.ts';
import { offerEditMenu } from './editMenu.ts';
import { PendingNavigation, type PendingNote } from './pendingNavigation.ts';
import { readSavedBounds, restoredBounds, type SavedControlPanelBounds } from './savedBounds.ts';

const KEPT_OPEN_MS = 250;

export interface ControlPanelWindowNeeds {
  shell: Pick<Shell, 'open' | 'displays' | 'dialogs'>;
  userData: string;
  desktop: Desktop;
  openExternalUrl: OpenExternalUrl;
  loadFailureDialog: Pick<LoadFailureDialog, 'showLoadFailureDialog'>;
  menus: Pick<MenuManager, 'setupControlPanelMenu'>;
  push: Push;
  translate: Translate;
  logger: Logger;
  /** Only where the desktop has one. */
  setDockIcon?(visible: boolean): void;
  /** Whether the user finds the application's icon in a tray. */
  isInTray?(): boolean;
}

const SAVE_AFTER_MS = 500;
const LAST_WORDS_MS = 2000;

/** The one ordinary window. Closing it leaves it hidden until the application ends. */
export class ControlPanelWindow {
  readonly #meetingNote = new PendingNavigation<PendingMeetingNote>(() =>
    this.#tell('onMeetingNoteNavigationPending'),
  );
  readonly #note = new PendingNavigation<PendingNote>(() => this.#tell('onNoteNavigationPending'));
  readonly #settings = new PendingNavigation<{ section?: string }>(() => this.#tell('onShowSettings'));
  readonly queueMeetingNoteNavigation = this.#meetingNote.queue;
  readonly consumePendingMeetingNoteNavigation = this.#meetingNote.consume;
  readonly queueNoteNavigation = this.#note.queue;
  readonly consumePendingNoteNavigation = this.#note.consume;
  readonly consumePendingSettings = this.#settings.consume;
  readonly #needs: ControlPanelWindowNeeds;
  readonly #open = singleFlight(() => this.#create());
  readonly #boundsFile: string;
  readonly #writes = new SerialQueue();
  #window: ShellWindow | null = null;
  #saveSoon: NodeJS.Timeout | undefined;
  #frames: BorrowedFrames | null = null;
  #quitting = false;
  #takesFocus = true;
  #zoom = 1;
  #callOffLateShow: () => void = () => undefined;

  constructor(needs: ControlPanelWindowNeeds) {
    this.#needs = needs;
    this.#boundsFile = join(needs.userData, 'control-panel-bounds.json');
    this.#setControlPanelVisible(false);
  }

  get window(): ShellWindow | null {
    return this.#window;
  }

  /**
   * Brings the window back, or opens it and waits for its page. A new window stays hidden until the page asks for its
   * frame (`setOnboardingWindowMode`), so that a first run never flashes the large one.
   */
  async createControlPanelWindow(): Promise<void> {
    this.#takesFocus = true;
    const window = this.#window;
    if (!window) return this.#open();
    if (window.minimized) window.restore();
    await this.#showControlPanel(window);
    if (!window.crashed) return;
    this.#needs.logger.error('Control panel crashed, reloading on show');
    await window.reload();
  }

  /** For a start that nobody has asked for. The focus stays where it is until somebody asks for the window. */
  openUnfocused(): Promise<void> {
    this.#takesFocus = false;
    return this.#open();
  }

  openSettings(section?: string): Promise<void> {
    return this.#settings.queue(section === undefined ? {} : { section });
  }

  async #tell(signal: 'onNoteNavigationPending' | 'onMeetingNoteNavigationPending' | 'onShowSettings') {
    // First, so that the window comes up with the place in it. A page that is yet to load asks by itself
    this.sendToControlPanel(signal);
    await this.createControlPanelWindow();
  }

  /** A page that is still loading gets it afterwards. */
  readonly sendToControlPanel: Push['broadcastToWindows'] = (name, ...payload) => {
    const window = this.#window;
    const send = () => this.#needs.push.to(window, name, ...payload);
    if (window?.loading) window.once('loaded', send);
    else send();
  };

  hideControlPanelToTray(): void {
    this.#callOffLateShow();
    void this.#window?.hide();
    this.#setControlPanelVisible(false);
  }

  async #create(): Promise<void> {
    const { shell, desktop, logger } = this.#needs;
    const askedAt = performance.now();
    const saved = await readSavedBounds(this.#boundsFile);
    const workAreas = shell.displays.all().map(({ workArea }) => workArea);
    const restored = saved && restoredBounds(saved, workAreas);
    this.#zoom = saved?.zoom ?? 1;
    const bounds = restored ?? centeredBounds(CONTROL_PANEL_SIZE, shell.displays.primary());
    const window = await shell.open({ ...controlPanelSpec(desktop), bounds });
    this.#window = window;
    this.#frames = new BorrowedFrames(window, shell.displays);
    if (restored && saved.maximized) window.maximize();
    this.#follow(window);
    window.once('show', () =>
      logger.info('Control panel shown', { milliseconds: Math.round(performance.now() - askedAt) }),
    );
    await pageLoaded(window);
  }

  #follow(window: ShellWindow): void {
    const { loadFailureDialog, menus, translate, logger } = this.#needs;
    for (const change of ['move', 'resize', 'maximize', 'unmaximize'] as const) {
      window.on(change, () => this.#saveBoundsSoon());
    }
    for (const change of ['show', 'restore', 'hide', 'minimize'] as const) {
      const isShown = change === 'show' || change === 'restore';
      window.on(change, () => this.#needs.push.to(window, 'onControlPanelVisibilityChanged', isShown));
    }
    this.#callOffLateShow = showAtLast(window, () => void this.#showControlPanel(window));
    menus.setupControlPanelMenu(window, {
      last: this.#zoom,
      keep: (zoom) => {
        this.#zoom = zoom;
        this.#saveBoundsSoon();
      },
    });
    offerEditMenu(window, translate);
    window.on('load-failed', (code, text, url) => {
      loadFailureDialog.showLoadFailureDialog({
        windowName: translate('dialog.loadFailure.windows.panel'),
        code,
        text,
        url,
      });
      void this.#showControlPanel(window);
    });
    window.on('page-gone', (reason, exitCode) => this.#recover(window, reason, exitCode));
    window.on('navigate', (url) => {
      if (isExternalBrowserUrl(url)) void this.#openLink(url);
      else logger.debug('Blocked untrusted navigation', { url }, 'window');
    });
    window.on('new-window', (url) => {
      if (isExternalBrowserUrl(url) || url.startsWith('mailto:')) void this.#openLink(url);
    });
    window.on('close-request', (refuse) => {
      this.#saveBounds();
      if (this.#quitting) return;
      refuse();
      this.#leave(window);
    });
    window.once('closed', () => {
      clearTimeout(this.#saveSoon);
      this.#window = null;
      this.#frames = null;
      this.#setControlPanelVisible(false);
    });
  }

  /** Where no tray leads back to it, its place among the open windows does. Tiling desktops have no such place. */
  #leave(window: ShellWindow): void {
    const { isInTray, desktop } = this.#needs;
    if (isWlroots(desktop.session) || (isInTray?.() ?? true)) this.hideControlPanelToTray();
    // The browser brings a window forward once more that it was just kept from closing
    else void delay(KEPT_OPEN_MS).then(() => window.destroyed || window.minimize());
  }

  async #showControlPanel(window: ShellWindow): Promise<void> {
    this.#callOffLateShow();
    this.#setControlPanelVisible(true);
    await (this.#takesFocus ? window.show() : window.showInactive());
  }

  #setControlPanelVisible(visible: boolean): void {
    const icon = resolveDockVisibility(this.#needs.desktop.platform, visible);
    if (icon !== null) this.#needs.setDockIcon?.(icon);
  }

  #recover(window: ShellWindow, reason: PageGoneReason, exitCode: number): void {
    if (reason === 'clean-exit') return;
    this.#needs.logger.error('Control panel renderer process gone:', reason, exitCode);
    reloadSoon(window);
  }

  /** No page leaves the application. What it links to opens in the user's browser. */
  async #openLink(url: string): Promise<void> {
    const { openExternalUrl, translate, shell } = this.#needs;
    try {
      await openExternalUrl(url);
    } catch (failure) {
      const title = translate('dialog.openLink.title');
      const message = translate('dialog.openLink.message', { url, error: messageOf(failure) });
      await shell.dialogs.message({ kind: 'error', title, message });
    }
  }

  #saveBoundsSoon(): void {
    clearTimeout(this.#saveSoon);
    this.#saveSoon = setTimeout(() => this.#saveBounds(), SAVE_AFTER_MS);
  }

  #saveBounds(): void {
    clearTimeout(this.#saveSoon);
    const window = this.#window;
    if (!window || window.fullScreen || window.minimized || this.#frames?.areInUse) return;
    const { maximized } = window;
    const bounds: SavedControlPanelBounds = { ...window.getNormalBounds(), maximized, zoom: this.#zoom };
    this.#writes
      .run(() => replaceFile(this.#boundsFile, JSON.stringify(bounds)))
      .catch((failure) =>
        this.#needs.logger.debug('Could not save control panel bounds', { error: String(failure) }, 'window'),
      );
  }

  async snapControlPanelToMeetingMode(): Promise<void> {
    await this.#frames?.enterMeeting();
  }

  async restoreControlPanelFromMeetingMode(): Promise<void> {
    await this.#frames?.leaveMeeting();
  }

  /** The frame that a page of the first run asks for, or the user's own again. Also what brings the window up then. */
  async setOnboardingWindowMode(mode: OnboardingFrame | 'restore'): Promise<boolean> {
    const [window, frames] = [this.#window, this.#frames];
    if (!window || !frames) return false;
    if (mode === 'restore') await frames.leaveOnboarding();
    else if (Object.hasOwn(ONBOARDING_WINDOW_SIZES, mode)) await frames.enterOnboarding(mode);
    else return false;
    await this.#showControlPanel(window);
    return true;
  }

  startControlPanelDrag(): DragResult {
    if (!this.#window) return { success: false, message: 'Window not available' };
    void dragWithinDisplays(this.#window, this.#needs.shell.displays);
    return { success: true };
  }

  /** A page that ends takes its views with it unasked, and what was typed in the last second. */
  letPageSave(): Promise<void> {
    return this.#letPageHear(PAGE_ENDING);
  }

  /** Whoever reads on in it while another version takes over finds the same page afterwards. */
  letPageReturn(): Promise<void> {
    return this.#letPageHear(PAGE_RETURNING);
  }

  async #letPageHear(event: string): Promise<void> {
    const saved = this.#window?.evaluate(`dispatchEvent(new Event('${event}'))`);
    // All that the page sends meanwhile arrives before this answer. One that is gone has nothing to save.
    if (saved) await answerWithin(saved, LAST_WORDS_MS, undefined).catch(() => undefined);
  }

  /** From now on a close really closes. */
  async stop(): Promise<void> {
    this.#quitting = true;
    this.#saveBounds();
    await this.#writes.idle();
  }
}
