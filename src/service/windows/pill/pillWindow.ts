import { EventEmitter } from 'node:events';
import { singleFlight } from '../../../shared/async/singleFlight.ts';
import type { MainWindowInputRegion } from '../../../shared/bridge/windowRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Translate } from '../../../shared/translate.ts';
import type {
  ContextMenuRequest,
  Display,
  PageGoneReason,
  Shell,
  ShellWindow,
} from '../../../shell/index.ts';
import type { Push } from '../../core/hub/hub.ts';
import type { InputState } from '../inputState.ts';
import type { LoadFailureDialog } from '../loadFailureDialog.ts';
import type { MenuManager } from '../menuManager.ts';
import { pageLoaded, reloadSoon, showWhenPainted } from '../pageLoad.ts';
import { type Desktop, pillSpec, setupAlwaysOnTop } from '../windowConfig.ts';
import { toWindowRegion } from './inputRegion.ts';
import { type DictationTarget, PillPlacement } from './pillPlacement.ts';

export interface ShowPillOptions {
  /** Only for a show that the user asked for by hand: the pill never takes the focus from the text being written. */
  focus?: boolean;
  /** Move it to the display that the user works on. */
  reposition?: boolean;
  /** The process being dictated into, as soon as it is known. */
  targetPidPromise?: Promise<number | null>;
}

interface PillWindowNeeds {
  shell: Pick<Shell, 'open' | 'displays'>;
  desktop: Desktop;
  input: InputState;
  target: DictationTarget;
  loadFailureDialog: Pick<LoadFailureDialog, 'showLoadFailureDialog'>;
  menus: Pick<MenuManager, 'setupMainMenu'>;
  push: Push;
  translate: Translate;
  logger: Logger;
}

interface PillWindowEvents {
  opened: [window: ShellWindow];
  /** The page that owned the dictation died; it comes back by itself, without what it was doing. */
  'page-gone': [];
  /** Whatever the page was doing before has ended without a word. */
  'document-start': [];
}

/** The small window above all others whose page owns every dictation. One for the life of the application. */
export class PillWindow extends EventEmitter<PillWindowEvents> {
  readonly placement: PillPlacement;
  /** Ends when the page has loaded. */
  readonly createMainWindow = singleFlight(() => this.#create());
  readonly #needs: PillWindowNeeds;
  #window: ShellWindow | null = null;
  #autoHide = false;
  #hidesScreenContext = false;
  /** From the moment on in which the assistant was asked something. */
  #focusForAnswer: (() => void) | undefined;

  constructor(needs: PillWindowNeeds) {
    super();
    this.#needs = needs;
    this.placement = new PillPlacement({
      ...needs,
      displays: needs.shell.displays,
      pill: () => this.#window,
    });
    needs.input.on('changed', (now, before) => {
      // Earlier our own keys may still copy what is marked in the program in front
      const isAsked = now.assistantPanelBusy && !before.assistantPanelBusy;
      if (isAsked) this.#focusForAnswer = this.#window?.focusLater();
      if (now.assistantPanelOpen !== before.assistantPanelOpen) this.#hostAssistant(now.assistantPanelOpen);
    });
  }

  /** Null before it is created and once it is closed. */
  get window(): ShellWindow | null {
    return this.#window;
  }

  async #create(): Promise<void> {
    if (this.#window) return;
    const { shell, desktop } = this.#needs;
    const bounds = this.placement.startBounds(await this.displayUnderCursor());
    const window = await shell.open({ ...pillSpec(desktop), bounds });
    this.#window = window;
    this.setMainWindowInteractivity(false);
    this.#updateMainContentProtection();
    this.#follow(window);
    this.emit('opened', window);
    await pageLoaded(window);
    this.#needs.menus.setupMainMenu();
  }

  #follow(window: ShellWindow): void {
    const { loadFailureDialog } = this.#needs;
    showWhenPainted(window, () => this.showAtRest());
    window.on('loaded', () => {
      this.enforceMainWindowOnTop();
      this.placement.notifyPillHorizontalDirection();
    });
    window.on('move', () => this.placement.windowMoved());
    window.on('show', () => this.enforceMainWindowOnTop());
    window.on('focus', () => {
      this.enforceMainWindowOnTop();
      // Who closes the panel with a quick click gives it the keys at the same moment
      if (this.#movesFocus && !this.#needs.input.now.assistantPanelOpen) window.blur();
    });
    window.on('load-failed', (code, text, url) =>
      loadFailureDialog.showLoadFailureDialog({
        windowName: this.#needs.translate('dialog.loadFailure.windows.pill'),
        code,
        text,
        url,
      }),
    );
    window.on('context-menu', (request) => this.#offerCopy(window, request));
    window.on('document-start', () => this.emit('document-start'));
    window.on('page-gone', (reason, exitCode) => this.#recover(window, reason, exitCode));
    window.once('closed', () => {
      this.#window = null;
    });
    if (this.#needs.desktop.platform === 'linux') this.#tellVisibility(window);
  }

  /** On macOS the focus would carry the user to another space. */
  get #movesFocus(): boolean {
    return this.#needs.desktop.platform !== 'darwin';
  }

  /** Only the open assistant panel takes the keys. */
  #hostAssistant(isOpen: boolean): void {
    const window = this.#window;
    if (!window) return;
    if (isOpen) {
      const { assistantTakesKeys, assistantAnswers } = this.#needs.input.now;
      const focus = (assistantAnswers && this.#focusForAnswer) || (() => window.focus());
      this.showDictationPanel();
      window.setFocusable(true);
      if (this.#movesFocus && assistantTakesKeys) focus();
    } else {
      // Where it loses the keys with this, it need not step aside as well
      window.setFocusable(false);
      if (this.#movesFocus && window.focused) window.blur();
    }
    this.enforceMainWindowOnTop();
    this.#updateMainContentProtection();
  }

  #offerCopy(window: ShellWindow, request: ContextMenuRequest): void {
    const { input, translate } = this.#needs;
    if (!input.now.assistantPanelOpen || !request.selectedText.trim()) return;
    window.popUpMenu([{ label: translate('menu.copy'), click: () => window.edit('copy') }], request);
  }

  /** The page is never throttled and so cannot tell by itself whether anybody sees it. */
  #tellVisibility(window: ShellWindow): void {
    const tell = () =>
      this.#needs.push.to(window, 'onMainWindowVisibilityChanged', this.isDictationPanelVisible());
    // After a resize too: a region that the page sent before the desktop had obeyed would miss the pill for good
    for (const event of ['show', 'hide', 'minimize', 'restore', 'resize'] as const) window.on(event, tell);
  }

  /** A "recording" left behind by a dead page would make the service refuse every later press. */
  #recover(window: ShellWindow, reason: PageGoneReason, exitCode: number): void {
    if (reason === 'clean-exit') return;
    this.#needs.logger.error('Dictation panel renderer process gone:', reason, exitCode);
    this.#needs.input.change({
      lifecycle: 'idle',
      inputKind: 'dictation',
      assistantPanelOpen: false,
      assistantPanelBusy: false,
    });
    this.emit('page-gone');
    reloadSoon(window);
  }

  async displayUnderCursor(): Promise<Display> {
    const { displays } = this.#needs.shell;
    try {
      return displays.nearest(await displays.cursor());
    } catch {
      return displays.primary();
    }
  }

  showDictationPanel(options: ShowPillOptions = {}): void {
    const window = this.#window;
    const { onboardingActive, assistantPanelOpen } = this.#needs.input.now;
    if (!window || onboardingActive) return;
    // An open assistant panel owns the window's place
    if (options.reposition && !assistantPanelOpen) {
      this.#attempt(this.placement.repositionToActiveDisplay(options.targetPidPromise));
    }
    if (window.minimized) window.restore();
    if (options.focus) this.#attempt(window.show());
    else if (!window.visible) this.#attempt(window.showInactive());
  }

  /** Where nothing calls for it, it stays away if the user wants that. */
  showAtRest(): void {
    if (!this.#autoHide) this.showDictationPanel();
  }

  /** Nothing calls for it any more. */
  hideAtRest(): void {
    if (this.#autoHide) this.hideDictationPanel();
  }

  /** The assistant panel, and a command still thinking toward one, keep their window. */
  hideDictationPanel(): void {
    const { assistantPanelOpen, assistantPanelBusy } = this.#needs.input.now;
    if (!this.#window || assistantPanelOpen || assistantPanelBusy) return;
    this.placement.cancelPendingPlacement();
    this.#attempt(this.#window.hide());
  }

  isDictationPanelVisible(): boolean {
    return this.#window?.visible === true && !this.#window.minimized;
  }

  /** With auto-hide on, only a dictation shows the pill. */
  setFloatingIconAutoHide(enabled: boolean): void {
    this.#autoHide = enabled;
  }

  /** Whether the window takes the pointer. On Windows it always does: clicks cannot be let through reliably there. */
  setMainWindowInteractivity(capture: boolean): void {
    const takesPointer = capture || this.#needs.desktop.platform === 'win32';
    this.#window?.setInputRegion(takesPointer ? null : []);
  }

  /**
   * On Linux the page shapes what takes the pointer: a part of it, or null for all of it. Answers whether anybody
   * sees the window, so that the page can stop while nobody does.
   */
  setMainWindowInputRegion(region: MainWindowInputRegion | null): boolean {
    const window = this.#window;
    if (!window || this.#needs.desktop.platform !== 'linux') return false;
    const shape = region && toWindowRegion(region, window.getBounds());
    window.setInputRegion(shape);
    if (region && !shape) throw new Error('Invalid input region');
    return this.isDictationPanelVisible();
  }

  enforceMainWindowOnTop(): void {
    if (this.#window) setupAlwaysOnTop(this.#window, this.#needs.desktop);
  }

  /** While the assistant may look at the screen, it must not see its own pill. */
  setScreenContextProtection(enabled: boolean): void {
    this.#hidesScreenContext = enabled;
    this.#updateMainContentProtection();
  }

  #updateMainContentProtection(): void {
    const { assistantPanelOpen } = this.#needs.input.now;
    this.#window?.setContentProtection(this.#hidesScreenContext || assistantPanelOpen);
  }

  /** A window can go at any moment, and then nothing is left to be done with it. */
  #attempt(action: Promise<unknown>): void {
    action.catch((failure) =>
      this.#needs.logger.debug('The pill did not follow', { error: String(failure) }, 'window'),
    );
  }
}
