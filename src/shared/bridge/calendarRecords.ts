import type { Flag } from './values.ts';

export interface GoogleCalendar {
  id: string;
  summary: string;
  description?: string | null;
  background_color: string | null;
  is_selected: Flag;
  is_primary: Flag;
  sync_token: string | null;
  sync_token_expires_at?: number | null;
  account_email?: string | null;
}

export type CalendarResponseStatus = 'needsAction' | 'declined' | 'tentative' | 'accepted';

/** What an event does to the user's time. */
export type CalendarAvailabilityStatus = 'free' | 'tentative' | 'busy' | 'unavailable' | 'unknown';

export interface CalendarEvent {
  id: string;
  /** "__detected__" and "__manual__" mark events that the system made up for a prompt. */
  calendar_id: string;
  provider: string;
  summary: string | null;
  /** RFC 3339, or a local date for an event of whole days. */
  start_time: string;
  end_time: string;
  is_all_day: Flag;
  status: string;
  /** The address to join at. */
  hangout_link: string | null;
  /** JSON text. */
  conference_data: string | null;
  organizer_email: string | null;
  attendees_count: number;
  /** JSON text of a list of `CalendarAttendee`. */
  attendees: string | null;
  availability_status: CalendarAvailabilityStatus;
  self_response_status: CalendarResponseStatus | 'unknown';
  synced_at?: string;
}

export interface CalendarAttendee {
  email: string | null;
  displayName: string | null;
  responseStatus: CalendarResponseStatus | null;
  /** The user. */
  self: boolean;
  /** The id of the teammate who is it, as "the user" of a team's note is somebody else for each. */
  user?: string;
  /** Set only for what is no person: a mailing list, or a room or piece of equipment. */
  kind?: 'group' | 'resource';
}

export interface CalendarAvailabilityRequest {
  /** RFC 3339 with an offset. */
  start: string;
  end: string;
  minimumSlotMinutes?: number;
  /** Kept free around every busy event. */
  bufferMinutes?: number;
  maxResults?: number;
}

export interface CalendarAvailabilityInterval {
  start: string;
  end: string;
}
export interface CalendarAvailabilitySlot extends CalendarAvailabilityInterval {
  durationMinutes: number;
}

export interface CalendarAvailabilityResult {
  range: CalendarAvailabilityInterval;
  timezone: string;
  isEntireRangeFree: boolean;
  availableSlots: CalendarAvailabilitySlot[];
  hasMore: boolean;
  coverage: { source: 'local-calendar-cache'; lookaheadDays: number };
}

export interface CalendarAccount {
  email: string;
  /** Its provider has taken the access back. What is known of its events stays. */
  hasEnded?: boolean;
}

export interface CalendarConnectionStatus {
  connected: boolean;
  email: string | null;
}

export interface Contact {
  email: string;
  display_name: string | null;
}
