import type { Rect, Shell, ShellWindow, WindowChrome } from '../../../shell/index.ts';
import { CONTROL_PANEL_SIZE, ONBOARDING_WINDOW_SIZES } from '../windowConfig.ts';
import { centeredBounds } from '../windowPosition.ts';
import { clampedBounds } from './savedBounds.ts';

export type OnboardingFrame = keyof typeof ONBOARDING_WINDOW_SIZES;

/** The frames that a meeting and the first run give the control panel for a while. The user's own comes back. */
export class BorrowedFrames {
  readonly #window: ShellWindow;
  readonly #displays: Shell['displays'];
  #beforeMeeting: Rect | null = null;
  /** With what the user may do with the window otherwise. */
  #beforeOnboarding: { bounds: Rect; chrome: WindowChrome } | null = null;
  #onboardingFrame: OnboardingFrame | null = null;

  constructor(window: ShellWindow, displays: Shell['displays']) {
    this.#window = window;
    this.#displays = displays;
  }

  get areInUse(): boolean {
    return this.#beforeMeeting !== null || this.#beforeOnboarding !== null;
  }

  /** Docks the window to the right third of the main display. A second call keeps the bounds to return to. */
  async enterMeeting(): Promise<void> {
    const window = this.#window;
    if (window.maximized) window.unmaximize();
    this.#beforeMeeting ??= window.getNormalBounds();
    const { x, y, width, height } = this.#displays.primary().workArea;
    const third = Math.round(width / 3);
    await window.setBounds({ x: x + width - third, y, width: third, height });
    window.focus();
  }

  async leaveMeeting(): Promise<void> {
    const window = this.#window;
    const display = this.#displays.matching(window.getBounds());
    const bounds = this.#beforeMeeting ?? centeredBounds(CONTROL_PANEL_SIZE, display);
    this.#beforeMeeting = null;
    await window.setBounds(bounds);
  }

  async enterOnboarding(frame: OnboardingFrame): Promise<void> {
    const window = this.#window;
    if (window.fullScreen) window.setFullScreen(false);
    if (window.maximized) window.unmaximize();
    this.#beforeOnboarding ??= { bounds: window.getNormalBounds(), chrome: window.chrome };
    const display = this.#displays.matching(window.getBounds());
    const bounds = centeredBounds(ONBOARDING_WINDOW_SIZES[frame], display);
    const { width, height } = bounds;
    // Its own buttons stay: nobody is locked into the first run.
    const buttons = { resizable: true, minimizable: true, maximizable: true, closable: true };
    window.setChrome({ ...buttons, fullscreenable: false, minimumSize: { width, height } });
    // The size that the user gave this frame stays
    if (this.#onboardingFrame !== frame) await window.setBounds(bounds);
    this.#onboardingFrame = frame;
  }

  async leaveOnboarding(): Promise<void> {
    const [window, before] = [this.#window, this.#beforeOnboarding];
    this.#beforeOnboarding = null;
    if (before) {
      window.setChrome(before.chrome);
      if (!window.fullScreen && !window.maximized) {
        const { workArea } = this.#displays.matching(window.getBounds());
        await window.setBounds(clampedBounds(before.bounds, workArea));
      }
    }
    this.#onboardingFrame = null;
  }
}
