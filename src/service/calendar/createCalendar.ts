import type { EventEmitter } from 'node:events';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../shared/messageOf.ts';
import type { ShellEvents } from '../../shell/index.ts';
import type { Hub } from '../core/hub/hub.ts';
import { proxyFetch } from '../core/network/proxyFetch.ts';
import { applicationFolders } from '../core/processes/applicationFolders.ts';
import { resolveBundledBinary } from '../core/processes/binaryResolver.ts';
import { AccountCalendarManager, type AccountCalendarNeeds } from './accounts/accountCalendarManager.ts';
import { GOOGLE_CALENDAR } from './accounts/googleCalendar.ts';
import { MICROSOFT_CALENDAR } from './accounts/microsoftCalendar.ts';
import { AppleCalendarManager, type AppleCalendarNeeds } from './apple/appleCalendarManager.ts';
import { registerCalendarChannels } from './calendarChannels.ts';
import { CalendarReminderScheduler } from './calendarReminderScheduler.ts';

export interface CalendarNeeds
  extends Pick<AccountCalendarNeeds, 'calendars' | 'crypto' | 'openExternalUrl' | 'logger'>,
    Pick<AppleCalendarNeeds, 'platform' | 'watchHelperProcess'>,
    Partial<Pick<AccountCalendarNeeds & AppleCalendarNeeds, 'fetch' | 'findHelper'>> {
  userData: string;
  hub: Hub;
  shell: Pick<EventEmitter<ShellEvents>, 'on'>;
  /** Holds the client ids. */
  env?: AccountCalendarNeeds['environment'];
}

export type Calendar = ReturnType<typeof createCalendar>;

/** Keeps the user's calendars in the local table, and says when a meeting in them begins. */
export function createCalendar(needs: CalendarNeeds) {
  const { hub, calendars, logger } = needs;
  const reminders = new CalendarReminderScheduler(needs);
  const common = {
    fetch: proxyFetch,
    findHelper: (name: string) => resolveBundledBinary(name, 'acal'),
    ...needs,
    environment: needs.env ?? process.env,
    isPackaged: applicationFolders().resources !== null,
    reminders,
    push: hub.push,
  };
  const sources = {
    google: new AccountCalendarManager(GOOGLE_CALENDAR, common),
    microsoft: new AccountCalendarManager(MICROSOFT_CALENDAR, common),
    apple: new AppleCalendarManager(common),
  };
  const all = Object.values(sources);
  registerCalendarChannels(hub, sources, needs);
  needs.shell.on('opened', (window) =>
    window.on('focus', () => {
      for (const source of all) source.syncOnFocus();
    }),
  );

  async function retireFantasticalCalendar(): Promise<void> {
    const removed = calendars.retireFantasticalEvents();
    await rm(join(needs.userData, 'fantastical-calendar.json'), { force: true });
    if (removed > 0) logger.info('Retired Fantastical calendar events', { removed }, 'calendar');
  }

  /** An erase that is tried again finds the database closed. */
  let revoked: Promise<void> | undefined;

  function stop(): void {
    for (const source of all) source.stop();
    reminders.stop();
  }

  return {
    reminders,
    async start(): Promise<void> {
      await retireFantasticalCalendar().catch((error) =>
        logger.warn('Retiring Fantastical calendar data failed', { error: messageOf(error) }, 'calendar'),
      );
      // What is known already reminds also without a network
      reminders.scheduleNextMeeting();
      await Promise.all(all.map((source) => source.start()));
    },
    onWakeFromSleep(): void {
      reminders.onWakeFromSleep();
      for (const source of all) source.onWakeFromSleep();
    },
    /** For an erase: what was granted at the provider is given back. */
    async giveUpAccess(): Promise<void> {
      stop();
      revoked ??= sources.google.revokeAllTokens();
      await revoked;
    },
    stop,
  };
}
