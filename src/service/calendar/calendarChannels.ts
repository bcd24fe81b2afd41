import type {
  CalendarAvailabilityRequest,
  CalendarAvailabilityResult,
} from '../../shared/bridge/calendarRecords.ts';
import {
  appleCalendarMembers,
  availabilityMembers,
  contactMembers,
  googleCalendarMembers,
  microsoftCalendarMembers,
} from '../../shared/bridge/calendars.ts';
import { only } from '../../shared/bridge/member.ts';
import {
  computeCalendarAvailability,
  isoInterval,
  MAX_AVAILABILITY_HORIZON_DAYS,
  validateCalendarAvailabilityRequest,
  widened,
} from '../../shared/calendar/availability.ts';
import { USER_CORRECTABLE_ERRORS } from '../../shared/calendar/availabilityRequest.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Hub } from '../core/hub/hub.ts';
import { toIpcFailure } from '../core/hub/ipcFailure.ts';
import type { Calendars } from '../storage/calendars/calendars.ts';
import type { AccountCalendarManager } from './accounts/accountCalendarManager.ts';
import type { AppleCalendarManager } from './apple/appleCalendarManager.ts';

interface CalendarSources {
  google: AccountCalendarManager;
  microsoft: AccountCalendarManager;
  apple: AppleCalendarManager;
}

/** From the local table alone. A window learns when the user is free, never why not. */
function getCalendarAvailability(
  request: CalendarAvailabilityRequest,
  sources: CalendarSources,
  calendars: Calendars,
): CalendarAvailabilityResult {
  const question = validateCalendarAvailabilityRequest(request, Date.now());
  const providers = Object.entries(sources).flatMap(([provider, source]) =>
    source.isConnected() ? [provider] : [],
  );
  if (providers.length === 0) throw new Error(USER_CORRECTABLE_ERRORS.noCalendarConnected);
  const events = calendars.getCalendarEventsInRange(widened(question, question.bufferMinutes), providers);
  return {
    range: isoInterval(question),
    timezone: new Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC',
    ...computeCalendarAvailability(events, question),
    coverage: { source: 'local-calendar-cache', lookaheadDays: MAX_AVAILABILITY_HORIZON_DAYS },
  };
}

export function registerCalendarChannels(
  hub: Hub,
  sources: CalendarSources,
  { calendars, logger }: { calendars: Calendars; logger: Logger },
): void {
  const { google, microsoft, apple } = sources;
  /** No request of this family fails; `empty` is what it answers in place of its result. */
  const answering = async <Answer, Empty extends object>(
    what: string,
    ask: () => Answer | Promise<Answer>,
    empty: Empty,
  ) => {
    try {
      return await ask();
    } catch (error) {
      logger.warn(`${what} failed`, { error: messageOf(error) }, 'calendar');
      return { ...toIpcFailure(error), ...empty };
    }
  };
  const doing = (what: string, act: () => unknown) =>
    answering(
      what,
      async () => {
        await act();
        return { success: true };
      },
      {},
    );
  const statusOf = (manager: AccountCalendarManager) => ({
    connected: manager.isConnected(),
    accounts: manager.getAccounts(),
  });

  hub.handle(googleCalendarMembers, {
    gcalStartOAuth: () => answering('Google Calendar OAuth', () => google.startOAuth(), {}),
    gcalDisconnect: (_window, email) => doing('Google Calendar disconnect', () => google.disconnect(email)),
    gcalGetConnectionStatus: () =>
      answering(
        'Google Calendar connection status',
        () => ({ ...statusOf(google), email: google.getAccounts()[0]?.email ?? null }),
        { connected: false, email: null },
      ),
    gcalGetCalendars: () =>
      answering('Listing calendars', () => ({ success: true, calendars: google.getCalendars() }), {
        calendars: [],
      }),
    gcalSetCalendarSelection: (_window, id, isSelected) =>
      doing('Calendar selection', () => google.setCalendarSelection(id, Boolean(isSelected))),
    gcalSetPrimaryOnly: (_window, value) =>
      doing('Calendar selection', () => google.setPrimaryOnly(Boolean(value))),
    gcalSyncEvents: () => doing('Calendar sync', () => google.syncEvents()),
    gcalGetUpcomingEvents: (_window, minutes) =>
      answering(
        'Reading upcoming events',
        () => ({ success: true, events: calendars.getUpcomingEvents(minutes ?? undefined) }),
        { events: [] },
      ),
    gcalGetEvent: (_window, id) =>
      answering(
        'Reading a calendar event',
        () => ({ success: true, event: calendars.getCalendarEventById(id) }),
        { event: null },
      ),
  });

  hub.handle(microsoftCalendarMembers, {
    mcalStartOAuth: () => answering('Microsoft Calendar OAuth', () => microsoft.startOAuth(), {}),
    mcalDisconnect: (_window, email) =>
      doing('Microsoft Calendar disconnect', () => microsoft.disconnect(email)),
    mcalGetConnectionStatus: () =>
      answering('Microsoft Calendar connection status', () => statusOf(microsoft), {
        connected: false,
        accounts: [],
      }),
    mcalSetPrimaryOnly: (_window, value) =>
      doing('Calendar selection', () => microsoft.setPrimaryOnly(Boolean(value))),
  });

  hub.handle(only(appleCalendarMembers, 'acalConnect', 'acalDisconnect', 'acalGetConnectionStatus'), {
    acalConnect: () => answering('Apple Calendar connect', () => apple.connect(), {}),
    acalDisconnect: () => doing('Apple Calendar disconnect', () => apple.disconnect()),
    acalGetConnectionStatus: () =>
      answering('Apple Calendar connection status', () => apple.getConnectionStatus(), {
        connected: false,
        sourceNames: [],
      }),
  });

  hub.handle(availabilityMembers, {
    calendarGetAvailability: (_window, request) =>
      answering(
        'Calendar availability request',
        () => ({
          success: true as const,
          availability: getCalendarAvailability(request, sources, calendars),
        }),
        {},
      ),
  });

  hub.handle(only(contactMembers, 'searchContacts', 'upsertContact'), {
    searchContacts: (_window, query) =>
      answering(
        'Contact search',
        () => ({ success: true, contacts: calendars.contacts.searchContacts(query ?? '') }),
        { contacts: [] },
      ),
    upsertContact: (_window, contact) =>
      doing('Saving a contact', () => calendars.contacts.upsertContacts([contact])),
  });
}
