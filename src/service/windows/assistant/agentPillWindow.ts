/*
 * Ties one extra window to the input state and to the main pill. Changes of the input show or hide
 * it, and the main pill's moves, side and display decide where it stands. Showing it creates the
 * window if there is none; once the page has loaded, the creation sends the state and asks to show
 * again. The window, its loading flag, its size and its side are shared by the methods. A closed
 * window or a lost page empties `#window`, and the next showing starts over.
 */
import type { AgentDictationPillState, ResizeResult } from '../../../shared/bridge/windowRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { resolveAgentDictationPillState } from '../../../shared/windows/dictationLifecycle.ts';
import type { HorizontalDirection } from '../../../shared/windows/pillPosition.ts';
import { WINDOW_SIZES } from '../../../shared/windows/windowSizes.ts';
import type { Display, PageGoneReason, Rect, Shell, ShellWindow, Size } from '../../../shell/index.ts';
import type { Push } from '../../core/hub/hub.ts';
import type { InputFacts, InputState } from '../inputState.ts';
import { pageLoaded } from '../pageLoad.ts';
import type { PillWindow } from '../pill/pillWindow.ts';
import { fitAssistantContentWindowToWorkArea } from '../surfaceFits.ts';
import { type Desktop, notificationWindowSpec, setupAlwaysOnTop } from '../windowConfig.ts';
import { getMainWindowPosition } from '../windowPosition.ts';

interface AgentPillNeeds {
  shell: Pick<Shell, 'open' | 'displays'>;
  desktop: Desktop;
  pill: PillWindow;
  input: InputState;
  push: Push;
  logger: Logger;
}

const isAgentPillWanted = ({ assistantPanelOpen, onboardingActive }: InputFacts) =>
  assistantPanelOpen && !onboardingActive;

/**
 * A second pill, in the opposite corner, that shows a plain dictation while the assistant's panel holds the first
 * one's window. It is made at the panel's first opening and kept.
 */
export class AgentPillWindow {
  readonly #needs: AgentPillNeeds;
  #window: ShellWindow | null = null;
  #isLoading = false;
  #size: Size = WINDOW_SIZES.BASE;
  #side: HorizontalDirection = 'left';

  constructor(needs: AgentPillNeeds) {
    this.#needs = needs;
    needs.input.on('changed', (now, before) => {
      // Both records are compared, so only the moment of change acts; other input changes while
      // the panel is open do not show the pill again.
      if (isAgentPillWanted(now) && !isAgentPillWanted(before)) this.showAgentDictationPill();
      if (!isAgentPillWanted(now) && isAgentPillWanted(before)) this.#hideAgentDictationPill();
      if (now.lifecycle !== before.lifecycle || now.inputKind !== before.inputKind)
        this.#sendAgentDictationPillState();
    });
    needs.pill.on('opened', (pill) => {
      // When the main pill shows or takes the focus, this one is placed and raised again along
      // with it.
      for (const event of ['show', 'focus'] as const) pill.on(event, () => this.showAgentDictationPill());
      pill.on('move', () => this.#positionAgentDictationPill());
      pill.once('closed', () => this.#window?.destroy());
    });
    needs.shell.displays.on('changed', () => this.#positionAgentDictationPill());
  }

  /** Null until its page has loaded: nothing is pushed to it before. */
  get ready(): ShellWindow | null {
    return this.#isLoading ? null : this.#window;
  }

  /** Whether a recording would be seen on it. */
  get available(): boolean {
    return this.ready?.visible === true;
  }

  getAgentDictationPillState(): AgentDictationPillState {
    const { lifecycle, inputKind } = this.#needs.input.now;
    // The side is this pill's own, not that of the main pill.
    return { ...resolveAgentDictationPillState(lifecycle, inputKind), horizontalDirection: this.#side };
  }

  owns(window: ShellWindow): boolean {
    return window === this.#window;
  }

  showAgentDictationPill(): void {
    const { input, desktop } = this.#needs;
    const display = this.#display();
    // While a window loads, a second call would find none or an unfinished one. It is turned away,
    // and `#create` calls again when loading has ended.
    if (!display || !isAgentPillWanted(input.now) || this.#isLoading) return;
    const window = this.#window;
    // The promise can be dropped because `#create` handles a failed opening or loading itself.
    if (!window) return void this.#create(display);
    this.#positionAgentDictationPill();
    setupAlwaysOnTop(window, desktop);
    if (!window.visible) this.#attempt(window.showInactive());
    window.raise();
  }

  /** Null is the size of the pill alone. */
  async resizeAgentDictationPillToContent(surfaceHeight: number | null): Promise<ResizeResult> {
    const display = this.#display();
    if (!this.#window || !display) return { success: false, message: 'Window not available' };
    const before = this.#size;
    this.#size =
      surfaceHeight === null
        ? WINDOW_SIZES.BASE
        : fitAssistantContentWindowToWorkArea(surfaceHeight, display.workArea);
    // Compares sizes only: bounds that merely moved to another place are reported as unchanged.
    const changed = before.width !== this.#size.width || before.height !== this.#size.height;
    const bounds = this.#place(display);
    await this.#window.setBounds(bounds);
    return { success: true, bounds, changed };
  }

  /** Elsewhere than on macOS a window that lets clicks through never hears of the pointer again. */
  setAgentDictationPillInteractivity(isInteractive: boolean): void {
    // Null takes input on the whole window, an empty list nowhere.
    if (this.#needs.desktop.platform === 'darwin') this.#window?.setInputRegion(isInteractive ? null : []);
  }

  async #create(display: Display): Promise<void> {
    const { shell, desktop, logger } = this.#needs;
    // Set before the first await, so that another call to show cannot open a second window
    // meanwhile.
    this.#isLoading = true;
    this.#size = WINDOW_SIZES.BASE;
    try {
      const spec = notificationWindowSpec('agent-dictation-pill', desktop);
      // Placing may change the side, but its push finds no ready window yet. The state is
      // therefore sent once more after loading.
      await this.#adopt(await shell.open({ ...spec, bounds: this.#place(display) }));
    } catch (failure) {
      logger.warn('Failed to load Agent dictation pill', { error: messageOf(failure) }, 'window');
      // If opening failed there is no window to destroy. If only the page failed, `#adopt` has
      // already stored one. Returning here also skips the sending and showing below.
      return this.#window?.destroy();
    } finally {
      // Must be cleared before the two calls below, since both depend on the window no longer
      // counting as loading.
      this.#isLoading = false;
    }
    this.#sendAgentDictationPillState();
    // The panel may have closed during loading; the method asks again whether the pill is wanted,
    // and otherwise leaves it hidden.
    this.showAgentDictationPill();
  }

  #adopt(window: ShellWindow): Promise<void> {
    // Stored before the page has loaded, so that closing, a lost page or a failed load can already
    // find it.
    this.#window = window;
    window.once('closed', () => {
      // A late event of an earlier window must not clear its successor.
      if (this.owns(window)) this.#window = null;
    });
    window.on('page-gone', (reason, exitCode) => this.#lose(window, reason, exitCode));
    window.setContentProtection(true);
    this.setAgentDictationPillInteractivity(false);
    return pageLoaded(window);
  }

  #lose(window: ShellWindow, reason: PageGoneReason, exitCode: number): void {
    if (reason === 'clean-exit' || !this.owns(window)) return;
    const warning = 'Agent dictation pill renderer gone; closing so the next press recreates it';
    this.#needs.logger.warn(warning, { reason, exitCode }, 'window');
    // Emptied before destroying, so the window no longer counts as owned when its closing is
    // reported.
    this.#window = null;
    window.destroy();
  }

  #hideAgentDictationPill(): void {
    if (this.#window?.visible) this.#attempt(this.#window.hide());
    this.#needs.push.to(this.ready, 'onPreviewHide');
    this.setAgentDictationPillInteractivity(false);
    // Only the remembered size is reset; the window takes it when it is next placed.
    this.#size = WINDOW_SIZES.BASE;
  }

  #display(): Display | null {
    const { pill, shell } = this.#needs;
    // Without a main pill there is no display to follow, and the callers then do nothing or report
    // the window as unavailable.
    return pill.window && shell.displays.matching(pill.window.getBounds());
  }

  /** Out of sight it stays where it is: it is placed whenever it shows. */
  #positionAgentDictationPill(): void {
    const display = this.#display();
    if (!this.#window || !display || !isAgentPillWanted(this.#needs.input.now)) return;
    this.#attempt(this.#window.setBounds(this.#place(display)));
  }

  #place(display: Display): Rect {
    // With the main pill on the right this gives 'left' and so the corner `bottom-left`; in all
    // other cases it gives 'right'. The page is told only when the side really changes.
    const side = this.#needs.pill.placement.getMainWindowHorizontalDirection() === 'right' ? 'left' : 'right';
    if (side !== this.#side) {
      this.#side = side;
      this.#sendAgentDictationPillState();
    }
    return getMainWindowPosition(display, this.#size, `bottom-${side}`);
  }

  #sendAgentDictationPillState(): void {
    this.#needs.push.to(this.ready, 'onAgentDictationPillStateChanged', this.getAgentDictationPillState());
  }

  #attempt(action: Promise<unknown>): void {
    // Callers do not wait for these window actions, so a failure is caught here and logged instead
    // of becoming an unhandled rejection.
    action.catch((failure) =>
      this.#needs.logger.debug('The agent pill did not follow', { error: String(failure) }, 'window'),
    );
  }
}
