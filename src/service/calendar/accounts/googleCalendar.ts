import type { CalendarEvent, CalendarResponseStatus } from '../../../shared/bridge/calendarRecords.ts';
import { extractMeetingUrl } from '../../../shared/calendar/meetingJoinUrl.ts';
import { attendeeColumns, ownResponseAmong } from '../eventColumns.ts';
import { BUFFER_COVERAGE_MS, type CalendarProvider, DAY_MS } from './accountProvider.ts';

/** A token keeps the window of the full sync that began its chain, so the two together cover the next 31 days. */
const SYNC_LOOKAHEAD_MS = 33 * DAY_MS;
const SYNC_TOKEN_TTL_MS = DAY_MS;
const ALL_DAY_TIMEZONE_PADDING_MS = 2 * DAY_MS;

interface GoogleEvent {
  id: string;
  status?: string;
  summary?: string;
  start?: { dateTime?: string; date?: string };
  end?: { dateTime?: string; date?: string };
  transparency?: string;
  hangoutLink?: string;
  location?: string;
  description?: string;
  conferenceData?: object;
  organizer?: { email?: string };
  attendees?: Array<{
    email?: string;
    displayName?: string;
    responseStatus?: CalendarResponseStatus;
    self?: boolean;
    resource?: boolean;
  }>;
}

interface EventsPage {
  items?: GoogleEvent[];
  nextPageToken?: string;
  nextSyncToken?: string;
}

interface CalendarList {
  nextPageToken?: string;
  items?: Array<{
    id: string;
    summary?: string;
    description?: string;
    backgroundColor?: string;
    primary?: boolean;
  }>;
}

function toCalendarEvent(event: GoogleEvent, calendarId: string): CalendarEvent {
  const attendees = (event.attendees ?? []).map((attendee) => ({
    ...attendee,
    kind: attendee.resource && 'resource',
  }));
  return {
    id: event.id,
    calendar_id: calendarId,
    provider: 'google',
    summary: event.summary || null,
    start_time: event.start?.dateTime ?? event.start?.date ?? '',
    end_time: event.end?.dateTime ?? event.end?.date ?? '',
    is_all_day: event.start?.dateTime ? 0 : 1,
    status: event.status || 'confirmed',
    availability_status: event.transparency === 'transparent' ? 'free' : 'busy',
    self_response_status: ownResponseAmong(attendees),
    hangout_link: event.hangoutLink || extractMeetingUrl([event.location, event.description]),
    conference_data: event.conferenceData ? JSON.stringify(event.conferenceData) : null,
    organizer_email: event.organizer?.email || null,
    ...attendeeColumns(attendees),
  };
}

const fullSyncQuery = (now: number) => ({
  orderBy: 'startTime',
  timeMin: new Date(now - BUFFER_COVERAGE_MS - ALL_DAY_TIMEZONE_PADDING_MS).toISOString(),
  timeMax: new Date(now + SYNC_LOOKAHEAD_MS + ALL_DAY_TIMEZONE_PADDING_MS).toISOString(),
});

export const GOOGLE_CALENDAR: CalendarProvider = {
  id: 'google',
  name: 'Google',
  logScope: 'gcal',
  pushes: { connection: 'onGcalConnectionChanged', synced: 'onGcalEventsSynced' },
  addresses: {
    authorize: 'https://accounts.google.com/o/oauth2/v2/auth',
    token: 'https://oauth2.googleapis.com/token',
    revoke: 'https://oauth2.googleapis.com/revoke',
    api: 'https://www.googleapis.com/calendar/v3',
  },
  scope: [
    'openid email',
    'https://www.googleapis.com/auth/calendar.events.readonly',
    'https://www.googleapis.com/auth/calendar.calendarlist.readonly',
  ].join(' '),
  clientIdSetting: 'GOOGLE_CALENDAR_CLIENT_ID',

  fields(environment) {
    const secret = { client_secret: environment.GOOGLE_CALENDAR_CLIENT_SECRET ?? '' };
    return { authorize: { access_type: 'offline', prompt: 'consent' }, exchange: secret, refresh: secret };
  },

  findEmail: async ({ email }) => (typeof email === 'string' ? email : ''),

  async listCalendars(get) {
    const items: NonNullable<CalendarList['items']> = [];
    const query = new URLSearchParams({ maxResults: '250' });
    let page: CalendarList = {};
    do {
      if (page.nextPageToken) query.set('pageToken', page.nextPageToken);
      page = await get<CalendarList>(`/users/me/calendarList?${query}`);
      items.push(...(page.items ?? []));
    } while (page.nextPageToken);
    return items.map(({ id, summary, description, backgroundColor, primary }) => ({
      id,
      summary: summary ?? id,
      description: description || null,
      background_color: backgroundColor || null,
      is_primary: primary === true,
    }));
  },

  async readChanges({ id }, marker, { get, now }) {
    const query = new URLSearchParams({
      singleEvents: 'true',
      ...(marker ? { syncToken: marker.token } : fullSyncQuery(now)),
    });
    const items: GoogleEvent[] = [];
    let page: EventsPage = {};
    do {
      if (page.nextPageToken) query.set('pageToken', page.nextPageToken);
      page = await get<EventsPage>(`/calendars/${encodeURIComponent(id)}/events?${query}`);
      items.push(...(page.items ?? []));
    } while (page.nextPageToken);
    const events = items
      .filter(({ status }) => status !== 'cancelled')
      .map((item) => toCalendarEvent(item, id));
    const expiresAt = marker?.expiresAt ?? now + SYNC_TOKEN_TTL_MS;
    return {
      events,
      removedIds: items.filter(({ status }) => status === 'cancelled').map((item) => item.id),
      presentIds: marker ? null : events.map((event) => event.id),
      marker: page.nextSyncToken ? { token: page.nextSyncToken, expiresAt } : null,
    };
  },
};
