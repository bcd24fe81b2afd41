// The providers' own clients, at their own default addresses, as readers of the calendars' stand-in.
import { CryptoProvider, PublicClientApplication } from '@azure/msal-node';
import { auth, calendar } from '@googleapis/calendar';
import { Client, PageIterator } from '@microsoft/microsoft-graph-client';
import { expect, it } from 'vitest';
import { withProviderServer } from '../../../src/service/providers/testing/providersTestBed.ts';
import { CALENDAR_CLIENTS, CalendarServices, googleEvent, graphEvent } from './calendars.ts';

/**
 * Both tests share this one world, and calendars added by the first are still there in the second.
 */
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
  // Ada may read these two but owns neither, so only `own` is listed as primary.
  for (const id of ['team', 'holidays']) services.addCalendar(id, { readers: [ADA] });
  const { GOOGLE_CALENDAR_CLIENT_ID: clientId, GOOGLE_CALENDAR_CLIENT_SECRET: clientSecret } =
    CALENDAR_CLIENTS;
  const client = new auth.OAuth2({ clientId, clientSecret, redirectUri: REDIRECT });
  const { codeVerifier, codeChallenge = '' } = await client.generateCodeVerifierAsync();
  // The challenge goes out with the address, and its verifier only with the code later. `consent`
  // throws unless the method is S256.
  const address = client.generateAuthUrl({
    code_challenge: codeChallenge,
    code_challenge_method: 'S256' as never,
  });
  // `consent` takes the place of the browser, so nothing has to listen at the redirect address;
  // the code is read straight from the answer.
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

it("Microsoft's clients sign in, renew the sign-in, and read the calendars and the changes page by page", async () => {
  services.addCalendar('work', { owner: ADA }, [
    graphEvent('d', 60),
    graphEvent('e', 90),
    graphEvent('f', 120),
  ]);
  const signIn = new PublicClientApplication({
    auth: { clientId: CALENDAR_CLIENTS.MICROSOFT_CALENDAR_CLIENT_ID },
  });
  const scopes = ['https://graph.microsoft.com/Calendars.Read'];
  const asked = { scopes, redirectUri: REDIRECT };
  const { verifier, challenge } = await new CryptoProvider().generatePkceCodes();
  const address = await signIn.getAuthCodeUrl({
    ...asked,
    codeChallenge: challenge,
    codeChallengeMethod: 'S256',
  });
  const code = new URL(services.consent(address, ADA)).searchParams.get('code') ?? '';
  const first = await signIn.acquireTokenByCode({ ...asked, code, codeVerifier: verifier });
  if (!first.account) throw new Error('Nobody signed in');
  // The first access token is good for an hour and would come from the client's cache.
  // `forceRefresh` passes the cache by, so the refresh token is really used.
  const renewed = await signIn.acquireTokenSilent({ scopes, account: first.account, forceRefresh: true });
  expect(renewed.accessToken).not.toBe(first.accessToken);

  const graph = Client.init({ authProvider: (done) => done(null, renewed.accessToken) });
  const headers = { Prefer: 'outlook.timezone="UTC"' };
  const read = async (path: string) => {
    const found: string[] = [];
    // The callback must return true to go on. `push` returns the new length, which is at least 1,
    // so the reading never pauses.
    const pages = new PageIterator(
      graph,
      await graph.api(path).headers(headers).get(),
      ({ id }) => found.push(id) > 0,
      { headers },
    );
    await pages.iterate();
    // The delta link comes with the last page, so it can be read only after `iterate` is done. A
    // list of calendars has none.
    return { found, next: pages.getDeltaLink() };
  };
  // Not an exact match, because Ada still sees the calendars of the first test.
  expect((await read('/me/calendars')).found).toContain('work');
  // Reading on from the delta link must find nothing, as no change was added in between.
  const { found, next } = await read('/me/calendars/work/calendarView/delta?startDateTime=2026-01-01');
  expect([found, await read(`${next}`)]).toMatchObject([['d', 'e', 'f'], { found: [] }]);
});
