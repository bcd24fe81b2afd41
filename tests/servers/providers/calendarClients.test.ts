// Google's own client, at its own default address, as a reader of the calendars' stand-in.
import { auth, calendar } from '@googleapis/calendar';
import { expect, it } from 'vitest';
import { withProviderServer } from '../../../src/service/providers/testing/providersTestBed.ts';
import { CALENDAR_CLIENTS, CalendarServices, googleEvent } from './calendars.ts';

const services = new CalendarServices();
withProviderServer(services.routes);
const ADA = 'ada@example.org';
const REDIRECT = 'http://127.0.0.1:1';

async function everyPage<Item>(
  read: (pageToken?: string) => Promise<{ items?: Item[]; nextPageToken?: string | null }>,
): Promise<Item[]> {
  const { items = [], nextPageToken } = await read();
  return nextPageToken ? [...items, ...(await everyPage(() => read(nextPageToken)))] : items;
}

it("Google's client signs in, and reads the calendars and the events page by page", async () => {
  services.addCalendar('own', { owner: ADA }, [
    googleEvent('a', 60),
    googleEvent('b', 90),
    googleEvent('c', 120),
  ]);
  for (const id of ['team', 'holidays']) services.addCalendar(id, { readers: [ADA] });
  const { GOOGLE_CALENDAR_CLIENT_ID: clientId, GOOGLE_CALENDAR_CLIENT_SECRET: clientSecret } =
    CALENDAR_CLIENTS;
  const client = new auth.OAuth2({ clientId, clientSecret, redirectUri: REDIRECT });
  const { codeVerifier, codeChallenge = '' } = await client.generateCodeVerifierAsync();
  const address = client.generateAuthUrl({
    code_challenge: codeChallenge,
    code_challenge_method: 'S256' as never,
  });
  const code = new URL(services.consent(address, ADA)).searchParams.get('code') ?? '';
  client.setCredentials((await client.getToken({ code, codeVerifier })).tokens);

  const { calendarList, events } = calendar({ version: 'v3', auth: client });
  const listed = await everyPage(async (pageToken) => (await calendarList.list({ pageToken })).data);
  const found = await everyPage(
    async (pageToken) => (await events.list({ calendarId: 'own', pageToken })).data,
  );
  expect([listed.map(({ id }) => id), found.map(({ id }) => id)]).toEqual([
    ['own', 'team', 'holidays'],
    ['a', 'b', 'c'],
  ]);
});
