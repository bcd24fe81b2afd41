import type {
  CalendarAvailabilityStatus,
  CalendarEvent,
  CalendarResponseStatus,
} from '../../../shared/bridge/calendarRecords.ts';
import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import { extractMeetingUrl } from '../../../shared/calendar/meetingJoinUrl.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { CalendarRow } from '../../storage/calendars/calendarAccounts.ts';
import { attendeeColumns } from '../eventColumns.ts';
import {
  type ApiGet,
  BUFFER_COVERAGE_MS,
  type CalendarProvider,
  DAY_MS,
  type SyncContext,
} from './accountProvider.ts';

/** A delta link keeps the window that it was made with, so the two together cover the next 31 days. */
const DELTA_WINDOW_MS = 38 * DAY_MS;
const DELTA_TOKEN_TTL_MS = 7 * DAY_MS;
/** An occurrence that came bare never comes again by itself; only an early full sync repairs it. */
const BACKFILL_RETRY_TTL_MS = 600_000;
const SERIES_MASTER_FIELDS =
  'subject,isAllDay,isCancelled,showAs,responseStatus,onlineMeeting,onlineMeetingUrl,location,bodyPreview,organizer,attendees';
const SCOPE =
  'openid profile email offline_access https://graph.microsoft.com/User.Read https://graph.microsoft.com/Calendars.Read';

const AVAILABILITY_STATUS_BY_GRAPH = new Map<unknown, CalendarAvailabilityStatus>([
  ['free', 'free'],
  ['workingElsewhere', 'free'],
  ['tentative', 'tentative'],
  ['busy', 'busy'],
  ['oof', 'unavailable'],
]);
const RESPONSE_STATUS_BY_GRAPH = new Map<unknown, CalendarResponseStatus>([
  ['accepted', 'accepted'],
  ['declined', 'declined'],
  ['tentativelyAccepted', 'tentative'],
]);

interface Person {
  emailAddress?: { address?: string; name?: string };
}

interface GraphEvent {
  id: string;
  '@removed'?: unknown;
  seriesMasterId?: string | null;
  subject?: string | null;
  start?: { dateTime: string };
  end?: { dateTime: string };
  isAllDay?: boolean;
  isCancelled?: boolean;
  showAs?: string;
  responseStatus?: { response?: string };
  onlineMeeting?: { joinUrl?: string } | null;
  onlineMeetingUrl?: string | null;
  location?: { displayName?: string };
  bodyPreview?: string;
  organizer?: Person;
  attendees?: Array<Person & { type?: string; status?: { response?: string } }>;
}

interface GraphCalendar {
  id: string;
  name?: string;
  hexColor?: string;
  isDefaultCalendar?: boolean;
}

interface Page<Item> {
  value?: Item[];
  '@odata.nextLink'?: string;
  '@odata.deltaLink'?: string;
}

async function readPages<Item>(get: ApiGet, first: string) {
  const items: Item[] = [];
  let page: Page<Item> = { '@odata.nextLink': first };
  while (page['@odata.nextLink']) {
    page = await get<Page<Item>>(page['@odata.nextLink']);
    items.push(...(page.value ?? []));
  }
  return { items, deltaLink: page['@odata.deltaLink'] };
}

/** It comes in UTC, without saying so. */
const normalizeGraphDateTime = ({ dateTime = '' }: { dateTime?: string } = {}, isAllDay = false): string =>
  isAllDay ? dateTime.slice(0, 10) : `${dateTime.slice(0, 19)}Z`;

function toCalendarEvent(event: GraphEvent, calendar: CalendarRow): CalendarEvent {
  const own = normalizeEmail(calendar.account_email);
  const attendees = (event.attendees ?? []).map(({ emailAddress, status, type }) => ({
    email: emailAddress?.address,
    displayName: emailAddress?.name,
    responseStatus: RESPONSE_STATUS_BY_GRAPH.get(status?.response) ?? 'needsAction',
    self: own !== null && normalizeEmail(emailAddress?.address) === own,
    kind: type,
  }));
  return {
    id: event.id,
    calendar_id: calendar.id,
    provider: 'microsoft',
    summary: event.subject || null,
    start_time: normalizeGraphDateTime(event.start, event.isAllDay),
    end_time: normalizeGraphDateTime(event.end, event.isAllDay),
    is_all_day: event.isAllDay ? 1 : 0,
    status: event.isCancelled ? 'cancelled' : 'confirmed',
    availability_status: AVAILABILITY_STATUS_BY_GRAPH.get(event.showAs) ?? 'unknown',
    self_response_status: RESPONSE_STATUS_BY_GRAPH.get(event.responseStatus?.response) ?? 'unknown',
    hangout_link:
      event.onlineMeeting?.joinUrl ||
      event.onlineMeetingUrl ||
      extractMeetingUrl([event.location?.displayName, event.bodyPreview]),
    conference_data: null,
    organizer_email: event.organizer?.emailAddress?.address || null,
    ...attendeeColumns(attendees),
  };
}

/** Some occurrences of a series come with nothing but their times. */
const isStrippedOccurrence = (event: GraphEvent): boolean =>
  !('subject' in event) && Boolean(event.seriesMasterId);

/** The series is asked through its calendar: its own address fails for one that is shared. */
async function backfill(
  events: GraphEvent[],
  calendarPath: string,
  { get, logger }: SyncContext,
): Promise<GraphEvent[]> {
  const masters = new Map<unknown, GraphEvent>();
  for (const seriesMasterId of new Set(
    events.filter(isStrippedOccurrence).map((event) => event.seriesMasterId ?? ''),
  )) {
    try {
      const address = `${calendarPath}/events/${encodeURIComponent(seriesMasterId)}?$select=${SERIES_MASTER_FIELDS}`;
      masters.set(seriesMasterId, await get<GraphEvent>(address));
    } catch (error) {
      logger.error('Error fetching series master', { seriesMasterId, error: messageOf(error) }, 'mcal');
    }
  }
  return events.map((event) =>
    isStrippedOccurrence(event) ? { ...masters.get(event.seriesMasterId), ...event } : event,
  );
}

const fullSyncQuery = (now: number) =>
  new URLSearchParams({
    startDateTime: new Date(now - DAY_MS - BUFFER_COVERAGE_MS).toISOString(),
    endDateTime: new Date(now + DELTA_WINDOW_MS).toISOString(),
  });

export const MICROSOFT_CALENDAR: CalendarProvider = {
  id: 'microsoft',
  name: 'Microsoft',
  logScope: 'mcal',
  pushes: { connection: 'onMcalConnectionChanged', synced: 'onMcalEventsSynced' },
  addresses: {
    authorize: 'https://login.microsoftonline.com/common/oauth2/v2.0/authorize',
    token: 'https://login.microsoftonline.com/common/oauth2/v2.0/token',
    api: 'https://graph.microsoft.com/v1.0',
  },
  apiHeaders: { Prefer: 'outlook.timezone="UTC"' },
  scope: SCOPE,
  clientIdSetting: 'MICROSOFT_CALENDAR_CLIENT_ID',
  // Without the picker, a second account would be the one that the browser knows already
  fields: () => ({ authorize: { prompt: 'select_account' }, refresh: { scope: SCOPE } }),

  /** Work accounts often have no address among their claims. */
  async findEmail({ email, preferred_username }, get) {
    const claimed = [email, preferred_username].find(
      (name) => typeof name === 'string' && name.includes('@'),
    );
    if (claimed) return String(claimed);
    const { mail, userPrincipalName } = await get<{ mail?: string; userPrincipalName?: string }>('/me');
    return mail || userPrincipalName || '';
  },

  async listCalendars(get) {
    const { items } = await readPages<GraphCalendar>(
      get,
      '/me/calendars?$select=id,name,hexColor,isDefaultCalendar',
    );
    return items.map(({ id, name, hexColor, isDefaultCalendar }) => ({
      id,
      summary: name ?? id,
      background_color: hexColor || null,
      is_primary: isDefaultCalendar === true,
    }));
  },

  async readChanges(calendar, marker, context) {
    const { get, now, isStored } = context;
    const path = `/me/calendars/${encodeURIComponent(calendar.id)}`;
    const { items, deltaLink } = await readPages<GraphEvent>(
      get,
      marker?.token ?? `${path}/calendarView/delta?${fullSyncQuery(now)}`,
    );
    const present = await backfill(
      items.filter((item) => !('@removed' in item)),
      path,
      context,
    );
    const lasts = present.some(isStrippedOccurrence) ? BACKFILL_RETRY_TTL_MS : DELTA_TOKEN_TTL_MS;
    const expiresAt = Math.min(marker?.expiresAt ?? Infinity, now + lasts);
    return {
      events: present
        .filter((item) => !(isStrippedOccurrence(item) && isStored(item.id)))
        .map((item) => toCalendarEvent(item, calendar)),
      removedIds: items.filter((item) => '@removed' in item).map(({ id }) => id),
      presentIds: marker ? null : present.map(({ id }) => id),
      marker: deltaLink ? { token: deltaLink, expiresAt } : null,
    };
  },
};
