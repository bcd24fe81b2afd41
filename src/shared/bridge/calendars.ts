import type { IpcResult } from '../ipcResult.ts';
import type {
  CalendarAccount,
  CalendarAvailabilityRequest,
  CalendarAvailabilityResult,
  CalendarConnectionStatus,
  CalendarEvent,
  Contact,
  GoogleCalendar,
} from './calendarRecords.ts';
import { push, request } from './member.ts';

interface SignInResult extends IpcResult {
  email?: string;
}
type Nothing = Record<string, never>;

export const googleCalendarMembers = {
  gcalStartOAuth: request<() => SignInResult>(),
  gcalDisconnect: request<(email?: string) => IpcResult>(),
  /** Without accounts when the status cannot be read. */
  gcalGetConnectionStatus: request<() => CalendarConnectionStatus & { accounts?: CalendarAccount[] }>(),
  gcalGetCalendars: request<() => { success: boolean; calendars: GoogleCalendar[] }>(),
  gcalSetCalendarSelection: request<(calendarId: string, isSelected: boolean) => IpcResult>(),
  gcalSetPrimaryOnly: request<(value: boolean) => IpcResult>(),
  gcalSyncEvents: request<() => IpcResult>(),
  gcalGetUpcomingEvents: request<(windowMinutes?: number) => { success: boolean; events: CalendarEvent[] }>(),
  /** Of any provider. */
  gcalGetEvent: request<(eventId: string) => { success: boolean; event: CalendarEvent | null }>(),
  onGcalConnectionChanged: push<{ accounts: CalendarAccount[] }>(),
  onGcalEventsSynced: push<Nothing>(),
};

export const microsoftCalendarMembers = {
  mcalStartOAuth: request<() => SignInResult>(),
  mcalDisconnect: request<(email?: string) => IpcResult>(),
  mcalGetConnectionStatus: request<() => { connected: boolean; accounts: CalendarAccount[] }>(),
  mcalSetPrimaryOnly: request<(value: boolean) => IpcResult>(),
  onMcalConnectionChanged: push<{ accounts: CalendarAccount[] }>(),
  onMcalEventsSynced: push<Nothing>(),
};

export const appleCalendarMembers = {
  acalConnect: request<() => IpcResult & { reason?: string }>(),
  acalDisconnect: request<() => IpcResult>(),
  acalGetConnectionStatus: request<() => { connected: boolean; sourceNames: string[] }>(),
  openCalendarPrivacySettings: request<() => IpcResult>(),
  onAcalConnectionChanged: push<{ connected: boolean; sourceNames: string[] }>(),
  onAcalEventsSynced: push<Nothing>(),
};

/** Over every connected calendar. */
export const availabilityMembers = {
  calendarGetAvailability:
    request<
      (
        question: CalendarAvailabilityRequest,
      ) => { success: true; availability: CalendarAvailabilityResult } | { success: false; error: string }
    >(),
};

export const contactMembers = {
  searchContacts: request<(query: string) => { success: boolean; contacts: Contact[] }>(),
  upsertContact: request<(contact: { email: string; displayName?: string | null }) => IpcResult>(),
  /** Addresses an attendee's picture by the e-mail address. */
  getMD5Hash: request<(text: string) => string>(),
};
