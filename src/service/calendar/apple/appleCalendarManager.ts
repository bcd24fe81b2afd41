import type { ChildProcess } from 'node:child_process';
import { type Deferred, deferred } from '../../../shared/async/deferred.ts';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { Push } from '../../core/hub/hub.ts';
import { LineListener } from '../../core/processes/lineListener.ts';
import type { Calendars } from '../../storage/calendars/calendars.ts';
import type { CalendarReminderScheduler } from '../calendarReminderScheduler.ts';
import { throttledForFocus } from '../calendarSyncInterval.ts';
import { type AppleMessage, type AppleSnapshot, toCalendarEvent } from './appleSnapshot.ts';

const BINARY_NAME = 'macos-calendar-listener';
const RESTART_MS = { first: 1000, longest: 30_000 };

type ConnectAnswer =
  | { success: true }
  | { success: false; reason: 'unsupported' | 'helper-missing' | 'denied' | 'snapshot-failed' | 'stopped' };

export interface AppleCalendarNeeds {
  platform: Platform;
  /** Started from a terminal, the system would ask in the terminal's name. */
  isPackaged: boolean;
  findHelper(name: string): string | null;
  watchHelperProcess(child: ChildProcess, name: string): unknown;
  calendars: Calendars;
  reminders: Pick<CalendarReminderScheduler, 'scheduleNextMeeting' | 'reset' | 'reconcileProvider'>;
  push: Push;
  logger: Logger;
}

/** Follows the calendars of a Mac through a program that prints them whole, whenever they change. */
export class AppleCalendarManager {
  readonly #needs: AppleCalendarNeeds;
  #listener: LineListener | null = null;
  #connecting: { answer: Deferred<ConnectAnswer>; isGranted: boolean } | null = null;
  #restartTimer: NodeJS.Timeout | undefined;
  #restarts = 0;

  constructor(needs: AppleCalendarNeeds) {
    this.#needs = needs;
  }

  getConnectionStatus(): { connected: boolean; sourceNames: string[] } {
    const calendars = this.#needs.calendars.apple.getAppleCalendars();
    return {
      connected: calendars.length > 0,
      sourceNames: [...new Set(calendars.flatMap(({ source_name }) => source_name || []))],
    };
  }

  isConnected(): boolean {
    return this.#needs.platform === 'darwin' && this.getConnectionStatus().connected;
  }

  start(): void {
    if (this.isConnected()) this.#listen([]);
  }

  /** Answers once the user has allowed it and the first events are stored. A second request shares the answer. */
  async connect(): Promise<ConnectAnswer> {
    if (this.#needs.platform !== 'darwin') return { success: false, reason: 'unsupported' };
    if (!this.#connecting) {
      this.#restarts = 0;
      if (!this.#listen(['--request'])) return { success: false, reason: 'helper-missing' };
      this.#connecting = { answer: deferred(), isGranted: false };
    }
    return this.#connecting.answer.promise;
  }

  disconnect(): void {
    this.stop();
    this.#clear();
  }

  stop(): void {
    this.#stopListening();
    this.#restarts = 0;
    this.#answer({ success: false, reason: 'stopped' });
  }

  readonly syncOnFocus = throttledForFocus(() => this.#listener?.tell('sync'));

  onWakeFromSleep(): void {
    this.#listener?.tell('sync');
  }

  #stopListening(): void {
    clearTimeout(this.#restartTimer);
    this.#listener?.stop();
    this.#listener = null;
  }

  #listen(args: string[]): boolean {
    const { findHelper, isPackaged, watchHelperProcess, logger } = this.#needs;
    this.#stopListening();
    const program = findHelper(BINARY_NAME);
    if (!program) {
      logger.warn(`${BINARY_NAME} binary not found`, undefined, 'acal');
      return false;
    }
    const shim = isPackaged ? null : findHelper('macos-disclaim-exec');
    this.#listener = new LineListener({
      label: BINARY_NAME,
      command: shim ? [shim, program, ...args] : [program, ...args],
      onLine: (line) => this.#read(line),
      onGone: () => {
        this.#listener = null;
        this.#answer({ success: false, reason: 'denied' });
        this.#restartLater();
      },
      logger,
      logScope: 'acal',
    });
    watchHelperProcess(this.#listener.process, BINARY_NAME);
    return true;
  }

  #restartLater(): void {
    if (!attempt(() => this.isConnected(), false)) return;
    const delayMs = Math.min(RESTART_MS.first * 2 ** this.#restarts++, RESTART_MS.longest);
    this.#needs.logger.info(
      'Scheduling calendar listener restart',
      { delayMs, attempt: this.#restarts },
      'acal',
    );
    this.#restartTimer = setTimeout(() => this.#listen([]) || this.#restartLater(), delayMs);
  }

  #answer(answer: ConnectAnswer): void {
    this.#connecting?.answer.resolve(answer);
    this.#connecting = null;
  }

  #read(line: string): void {
    const { logger } = this.#needs;
    const message: AppleMessage | null = attempt(() => JSON.parse(line), null);
    try {
      if (!message) logger.warn('Unparseable calendar listener output', { length: line.length }, 'acal');
      else if (message.type === 'permission') this.#onPermission(message.status);
      else if (message.type === 'snapshot') this.#onSnapshot(message);
    } catch (error) {
      logger.error('Error applying calendar snapshot', { error: messageOf(error) }, 'acal');
      this.#answer({ success: false, reason: 'snapshot-failed' });
    }
  }

  #onPermission(status: string): void {
    this.#needs.logger.info('Calendar permission status', { status }, 'acal');
    if (this.#connecting && status === 'granted') this.#connecting.isGranted = true;
    const isBeingAsked = this.#connecting && status === 'notDetermined';
    if (status === 'granted' || isBeingAsked) return;
    if (this.isConnected()) {
      this.#needs.logger.warn('Calendar access no longer granted', { status }, 'acal');
      this.#clear();
    }
    this.#answer({ success: false, reason: 'denied' });
  }

  #onSnapshot(snapshot: AppleSnapshot): void {
    const { calendars, reminders, push } = this.#needs;
    this.#restarts = 0;
    calendars.apple.saveSnapshot(snapshot.calendars, snapshot.events.map(toCalendarEvent));
    push.broadcastToWindows('onAcalEventsSynced', {});
    reminders.reconcileProvider('apple');
    reminders.scheduleNextMeeting();
    if (!this.#connecting?.isGranted) return;
    this.#answer({ success: true });
    push.broadcastToWindows('onAcalConnectionChanged', this.getConnectionStatus());
  }

  #clear(): void {
    const { calendars, reminders, push } = this.#needs;
    calendars.apple.clearAppleCalendarData();
    reminders.reset('apple');
    push.broadcastToWindows('onAcalConnectionChanged', this.getConnectionStatus());
    push.broadcastToWindows('onAcalEventsSynced', {});
  }
}
