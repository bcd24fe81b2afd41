import { EventEmitter } from 'node:events';
import { afterEach, beforeEach } from 'vitest';
import { CALENDAR_CLIENTS, CalendarServices } from '../../../../tests/servers/providers/calendars.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { SecretCrypto } from '../../core/secrets/secretCrypto.ts';
import { storageTestBed } from '../../storage/testing/storageTestBed.ts';
import { type Calendar, type CalendarNeeds, createCalendar } from '../createCalendar.ts';

const KEY = Buffer.alloc(32, 7).toString('base64');

/** The calendar area over a real database and the stand-ins of its providers. */
export function calendarTestBed() {
  const storage = storageTestBed();
  const started: Calendar[] = [];
  const bed = {
    storage,
    services: new CalendarServices(),
    /** Who is signed in at the provider's page. */
    user: '',
    events: () => storage.database.sql<string>('SELECT id FROM calendar_events ORDER BY id').pluck().all(),

    /** As at a start of the application. */
    async start({ keyring = true, ...changes }: Partial<CalendarNeeds> & { keyring?: boolean } = {}) {
      const { hub, call, pushed } = fakeHub();
      const keychain = {
        read: async () => (keyring ? KEY : Promise.reject(new Error('None'))),
        write: async () => undefined,
      };
      const calendar = createCalendar({
        ...storage,
        hub,
        platform: 'linux',
        shell: new EventEmitter(),
        calendars: storage.database.calendars,
        crypto: new SecretCrypto({ ...storage, keychain }),
        env: CALENDAR_CLIENTS,
        fetch: (address, request) => bed.services.fetch(address, request),
        openExternalUrl: (url) => fetch(bed.services.consent(url, bed.user)),
        watchHelperProcess: () => undefined,
        ...changes,
      });
      started.push(calendar);
      const reminded: string[] = [];
      calendar.reminders.on('reminder', ({ id }) => reminded.push(id));
      await calendar.start();
      const connect = (family: 'gcal' | 'mcal', email: string) => {
        bed.user = email;
        return call(`${family}StartOAuth`);
      };
      return { calendar, call, pushed, reminded, connect };
    },
  };
  beforeEach(() => {
    bed.services = new CalendarServices();
  });
  afterEach(() => {
    for (const calendar of started.splice(0)) calendar.stop();
  });
  return bed;
}
