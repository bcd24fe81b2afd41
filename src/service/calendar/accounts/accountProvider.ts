import type { Environment } from '../../../shared/brand.ts';
import { AVAILABILITY_OPTIONS } from '../../../shared/calendar/availabilityRequest.ts';
import type { Logger } from '../../../shared/logger.ts';
import type {
  AccountProvider,
  CalendarChanges,
  CalendarRow,
  ListedCalendar,
} from '../../storage/calendars/calendarAccounts.ts';

export const HOUR_MS = 3_600_000;
export const DAY_MS = 24 * HOUR_MS;
/** Free time is asked with a buffer around each event, so events that ended this long ago still count. */
export const BUFFER_COVERAGE_MS = AVAILABILITY_OPTIONS.bufferMinutes.maximum * 60_000;

/** Asks the provider's interface as one account. `Answer` is what its documentation promises for that address. */
export type ApiGet = <Answer>(address: string) => Promise<Answer>;

export interface TokenAnswer {
  access_token: string;
  refresh_token?: string;
  /** Seconds. */
  expires_in: number;
  scope?: string;
  id_token?: string;
}

export interface SyncContext {
  get: ApiGet;
  now: number;
  isStored(eventId: string): boolean;
  logger: Logger;
}

/** All that differs between the providers whose calendars are read from an account. */
export interface CalendarProvider {
  id: AccountProvider;
  name: string;
  logScope: string;
  pushes: {
    connection: 'onGcalConnectionChanged' | 'onMcalConnectionChanged';
    synced: 'onGcalEventsSynced' | 'onMcalEventsSynced';
  };
  addresses: { authorize: string; token: string; revoke?: string; api: string };
  apiHeaders?: Record<string, string>;
  scope: string;
  clientIdSetting: string;
  /** What its sign-in page and its token address want beside the usual. */
  fields(
    environment: Environment,
  ): Partial<Record<'authorize' | 'exchange' | 'refresh', Record<string, string>>>;
  /** `claims` are those of the ID token. */
  findEmail(claims: Record<string, unknown>, get: ApiGet): Promise<string>;
  listCalendars(get: ApiGet): Promise<ListedCalendar[]>;
  /** From a marker on, or without one everything in reach. Fails with status 410 for a marker that it has forgotten. */
  readChanges(
    calendar: CalendarRow,
    marker: CalendarChanges['marker'],
    context: SyncContext,
  ): Promise<CalendarChanges>;
}
