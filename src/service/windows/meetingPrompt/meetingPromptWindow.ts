import { EventEmitter } from 'node:events';
import type { MeetingNotificationData } from '../../../shared/bridge/meetingRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Shell, ShellWindow } from '../../../shell/index.ts';
import type { Push } from '../../core/hub/hub.ts';
import type { InputState } from '../inputState.ts';
import { pageLoaded } from '../pageLoad.ts';
import { type Desktop, notificationWindowSpec, setupAlwaysOnTop } from '../windowConfig.ts';
import { getNotificationPosition } from '../windowPosition.ts';
import { NotificationDismissTimer } from './notificationDismissTimer.ts';

/** A reminder comes a minute before its meeting, and has to outlast the start. The next call begins with greetings. */
const getNotificationTimeoutMs = (source: MeetingNotificationData['source']): number =>
  source === 'audio' ? 30_000 : 120_000;
const FORCE_SHOW_MS = 3000;

interface MeetingPromptNeeds {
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
}

type Ending = 'expired' | 'vanished' | 'withdrawn';

/** The card at the top of the screen that offers to record a meeting. Each prompt has a window of its own. */
export class MeetingPromptWindow extends EventEmitter<{ ended: [detectionId: string, how: Ending] }> {
  readonly #needs: MeetingPromptNeeds;
  readonly #dismissTimer = new NotificationDismissTimer(() => this.#end(this.#open, 'expired'));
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
    this.#dismissTimer.start(getNotificationTimeoutMs(data.source));
    return true;
  }

  dismissMeetingNotification(): void {
    const prompt = this.#open;
    this.#open = null;
    clearTimeout(prompt?.forceShow);
    this.#dismissTimer.cancel();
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
    if (isInteractive) this.#dismissTimer.pause();
    else this.#dismissTimer.resume();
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

  #end(prompt: OpenPrompt | null, how: Ending): void {
    if (!prompt || prompt !== this.#open) return;
    this.dismissMeetingNotification();
    this.emit('ended', prompt.data.detectionId, how);
  }
}
