import { EventEmitter } from 'node:events';
import type { MeetingNotificationData } from '../../../shared/bridge/meetingRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Shell, ShellWindow } from '../../../shell/index.ts';
import type { Push } from '../../core/hub/hub.ts';
import type { InputState } from '../inputState.ts';
import { pageLoaded } from '../pageLoad.ts';
import { type Desktop, notificationWindowSpec, setupAlwaysOnTop } from '../windowConfig.ts';
import { getNotificationPosition } from '../windowPosition.ts';

/** A reminder comes a minute before its meeting, and has to outlast the start. */
const TIMEOUT_MS = { audio: 30_000, calendar: 120_000 };
/** The card never goes at the moment that the pointer leaves it. */
const MIN_RESUME_MS = 5000;
const FORCE_SHOW_MS = 3000;

export interface MeetingPromptNeeds {
  shell: Pick<Shell, 'open' | 'displays'>;
  desktop: Desktop;
  input: InputState;
  push: Push;
  logger: Logger;
}

interface OpenPrompt {
  data: MeetingNotificationData;
  requestedAt: number;
  window?: ShellWindow;
  forceShow?: NodeJS.Timeout;
  /** With a timer it runs, and `ms` is the moment of its end; without one that is the time left. */
  countdown?: { ms: number; timer?: NodeJS.Timeout };
}

type Ending = 'expired' | 'vanished' | 'withdrawn';

/** The card at the top of the screen that offers to record a meeting. Each prompt has a window of its own. */
export class MeetingPromptWindow extends EventEmitter<{ ended: [detectionId: string, how: Ending] }> {
  readonly #needs: MeetingPromptNeeds;
  #open: OpenPrompt | null = null;

  constructor(needs: MeetingPromptNeeds) {
    super();
    this.#needs = needs;
    needs.input.on(
      'changed',
      ({ onboardingActive }) => onboardingActive && this.#end(this.#open, 'withdrawn'),
    );
  }

  get data(): MeetingNotificationData | null {
    return this.#open?.data ?? null;
  }

  /** Takes the place of the one before, which ends without a word. False when it was refused or overtaken. */
  async showMeetingNotification(data: MeetingNotificationData): Promise<boolean> {
    if (this.#needs.input.now.onboardingActive) return false;
    this.dismissMeetingNotification();
    const prompt: OpenPrompt = { data, requestedAt: Date.now() };
    this.#open = prompt;
    try {
      await this.#load(prompt);
    } catch (error) {
      if (this.#open !== prompt) return false;
      this.#end(prompt, 'vanished');
      throw error;
    }
    if (this.#open !== prompt) return false;
    if (!prompt.window?.visible) prompt.forceShow = setTimeout(() => this.#forceShow(prompt), FORCE_SHOW_MS);
    this.#countDown(prompt, TIMEOUT_MS[data.source]);
    return true;
  }

  dismissMeetingNotification(): void {
    const prompt = this.#open;
    this.#open = null;
    clearTimeout(prompt?.forceShow);
    clearTimeout(prompt?.countdown?.timer);
    if (prompt?.window && !prompt.window.destroyed) prompt.window.destroy();
  }

  /** Its page has drawn the card. */
  showNotificationWindow(from: ShellWindow): void {
    const prompt = this.#open;
    if (prompt?.window !== from) return;
    clearTimeout(prompt.forceShow);
    void from.showInactive();
    const { data, requestedAt } = prompt;
    const since = (time: number | null) => time && Date.now() - time;
    const times = {
      sinceMicActiveMs: since(data.activeSince),
      sinceDetectionMs: since(data.detectedAt),
      windowLoadMs: since(requestedAt),
    };
    this.#needs.logger.info('Meeting prompt visible', times, 'meeting');
  }

  /** The countdown waits while the pointer is on the card. */
  setNotificationInteractivity(from: ShellWindow, isInteractive: boolean): void {
    const prompt = this.#open;
    if (prompt?.window !== from) return;
    // On Linux a window that lets clicks through never hears of the pointer again
    if (this.#needs.desktop.platform !== 'linux') from.setInputRegion(isInteractive ? null : []);
    const { countdown } = prompt;
    if (isInteractive && countdown?.timer) {
      clearTimeout(countdown.timer);
      prompt.countdown = { ms: countdown.ms - Date.now() };
    } else if (!isInteractive && countdown && !countdown.timer)
      this.#countDown(prompt, Math.max(countdown.ms, MIN_RESUME_MS));
  }

  async #load(prompt: OpenPrompt): Promise<void> {
    const { shell, desktop } = this.#needs;
    const { displays } = shell;
    const display = await displays.cursor().then(
      (point) => displays.nearest(point),
      () => displays.primary(),
    );
    const window = await shell.open({
      ...notificationWindowSpec('meeting-notification', desktop),
      bounds: getNotificationPosition(display),
    });
    if (this.#open !== prompt) return window.destroy();
    prompt.window = window;
    for (const end of ['closed', 'page-gone'] as const) window.once(end, () => this.#end(prompt, 'vanished'));
    window.setContentProtection(true);
    setupAlwaysOnTop(window, desktop, 'screen-saver');
    if (desktop.platform === 'darwin') window.setInputRegion([]);
    await pageLoaded(window);
  }

  #forceShow({ window, data }: OpenPrompt): void {
    this.#needs.logger.warn(
      'Notification renderer did not signal ready, force-showing',
      undefined,
      'meeting',
    );
    this.#needs.push.to(window ?? null, 'onMeetingNotificationData', data);
    void window?.showInactive();
  }

  #countDown(prompt: OpenPrompt, ms: number): void {
    prompt.countdown = { ms: Date.now() + ms, timer: setTimeout(() => this.#end(prompt, 'expired'), ms) };
  }

  #end(prompt: OpenPrompt | null, how: Ending): void {
    if (!prompt || prompt !== this.#open) return;
    this.dismissMeetingNotification();
    this.emit('ended', prompt.data.detectionId, how);
  }
}
