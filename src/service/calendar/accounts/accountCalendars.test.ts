import { describe, expect, test } from 'vitest';
import { googleEvent, graphEvent } from '../../../../tests/servers/providers/calendars.ts';
import { deferred } from '../../../shared/async/deferred.ts';
import type { CalendarNeeds } from '../createCalendar.ts';
import { calendarTestBed } from '../testing/calendarTestBed.ts';

const bed = calendarTestBed();
const ADA = 'ada@example.org';
const BOB = 'bob@example.org';
const stored = (id: string) => bed.storage.database.calendars.getCalendarEventById(id);
const sql = (text: string) => bed.storage.database.sql(text).all();

describe.each([
  ['gcal', googleEvent, 'google_calendar_tokens'],
  ['mcal', graphEvent, 'microsoft_calendar_tokens'],
] as const)('%s', (family, event, tokens) => {
  const makeWorld = () => ({
    own: bed.services.addCalendar(
      'own',
      { owner: ADA },
      ['a', 'b', 'c'].map((id) => event(id, 60)),
    ),
    team: bed.services.addCalendar('team', { readers: [ADA] }, [event('t', 90)]),
  });

  test('signs in, reads every page of the primary calendar, and follows its changes over a restart', async () => {
    const { own } = makeWorld();
    bed.services.accessSeconds = 60;
    const { connect, pushed } = await bed.start();
    expect(await connect(family, ADA)).toEqual({ success: true, email: ADA });
    expect([bed.events(), pushed.at(-1)?.[1]]).toEqual([['a', 'b', 'c'], { accounts: [{ email: ADA }] }]);
    expect(JSON.stringify(sql(`SELECT * FROM ${tokens}`))).not.toMatch(/access-|refresh-/);
    own.changes.push(['a', null], ['d', event('d', 120)]);
    await bed.start();
    expect(bed.events()).toEqual(['b', 'c', 'd']);
  });

  test('starts over when its marker is forgotten, and keeps what a note links to', async () => {
    const { own } = makeWorld();
    await (await bed.start()).connect(family, ADA);
    const { notes } = bed.storage.database;
    notes.updateNote(notes.saveNote('Talk', '').note.id, { calendar_event_id: 'b' });
    own.changes.push(['a', null], ['b', null]);
    bed.services.forgottenBelow = own.changes.length;
    await bed.start();
    expect(bed.events()).toEqual(['b', 'c']);
  });

  test('brings a calendar back that is selected again, and keeps it over a restart', async () => {
    makeWorld();
    const { connect, call } = await bed.start();
    await connect(family, ADA);
    for (const primaryOnly of [false, true, false]) {
      await call(`${family}SetPrimaryOnly`, primaryOnly);
      expect(bed.events().includes('t')).toBe(!primaryOnly);
    }
    await bed.start();
    expect(bed.events()).toContain('t');
  });

  test('keeps an event that was moved to another calendar', async () => {
    const { own, team } = makeWorld();
    const { connect, call } = await bed.start();
    await connect(family, ADA);
    await call(`${family}SetPrimaryOnly`, false);
    own.changes.push(['t', event('t', 90)]);
    team.changes.push(['t', null]);
    await bed.start();
    expect(bed.events()).toEqual(['a', 'b', 'c', 't']);
  });

  test('lists the calendars of a new account later where the network has failed after the sign-in', async () => {
    makeWorld();
    let isOnline = false;
    const { connect, calendar } = await bed.start({
      fetch: (address, request) =>
        !isOnline && /calendarList\?|\/me\/calendars\?/.test(address)
          ? Promise.reject(new Error('Offline'))
          : bed.services.fetch(address, request),
    });
    await connect(family, ADA);
    expect(bed.events()).toEqual([]);
    isOnline = true;
    calendar.onWakeFromSleep();
    await expect.poll(bed.events).toEqual(['a', 'b', 'c']);
  });

  test('stays disconnected although a refresh and a sync were under way', async () => {
    const { own } = makeWorld();
    bed.services.accessSeconds = 60;
    await (await bed.start()).connect(family, ADA);
    own.changes.push(['d', event('d', 120)]);
    for (const [index, moment] of [/token$/, /events|delta/].entries()) {
      const { call, connect } = await bed.start();
      if (index > 0) await connect(family, ADA);
      const reached = deferred<void>();
      const goOn = deferred<void>();
      const restart = bed.start({
        async fetch(address, request) {
          if (moment.test(address)) {
            reached.resolve();
            await goOn.promise;
          }
          return bed.services.fetch(address, request);
        },
      });
      await reached.promise;
      await call(`${family}Disconnect`, ADA);
      goOn.resolve();
      await restart;
      expect([bed.events(), sql(`SELECT * FROM ${tokens}`)]).toEqual([[], []]);
    }
  });

  test('lasts one run where nothing can seal its tokens', async () => {
    makeWorld();
    const status = async (run: { call(name: string): unknown }) => run.call(`${family}GetConnectionStatus`);
    const first = await bed.start({ keyring: false });
    await first.connect(family, ADA);
    expect([bed.events(), await status(first)]).toMatchObject([['a', 'b', 'c'], { connected: true }]);
    expect(sql(`SELECT access_token, refresh_token FROM ${tokens}`)).toEqual([
      { access_token: '', refresh_token: '' },
    ]);
    expect(await status(await bed.start({ keyring: false }))).toMatchObject({
      connected: false,
      accounts: [],
    });
    expect(bed.events()).toEqual([]);
  });

  test('says that a sign-in has ended, keeps what it knows, and goes on after a new one', async () => {
    const { own } = makeWorld();
    bed.services.accessSeconds = 60;
    await (await bed.start()).connect(family, ADA);
    own.changes.push(['d', event('d', 120)]);
    bed.services.endAccess(ADA);
    const ended = { accounts: [{ email: ADA, hasEnded: true }] };
    const { pushed } = await bed.start();
    expect(pushed).toContainEqual([expect.stringMatching(/ConnectionChanged$/), ended]);
    const { connect, call } = await bed.start();
    expect(await call(`${family}GetConnectionStatus`)).toMatchObject({ connected: false, ...ended });
    expect(bed.events()).toEqual(['a', 'b', 'c']);
    await connect(family, ADA);
    expect(await call(`${family}GetConnectionStatus`)).toMatchObject({ accounts: [{ email: ADA }] });
    expect(bed.events()).toEqual(['a', 'b', 'c', 'd']);
  });

  test('seals the tokens that came before the keychain opened', async () => {
    makeWorld();
    const keychain = { isOpen: false, opened: [] as Array<() => void> };
    const crypto: CalendarNeeds['crypto'] = {
      isAvailable: async () => keychain.isOpen,
      encrypt: async (text) => Buffer.from(text),
      decrypt: async (blob) => ({ value: String(blob), needsReencrypt: false }),
      onOpened: (listener) => void keychain.opened.push(listener),
    };
    await (await bed.start({ crypto })).connect(family, ADA);
    keychain.isOpen = true;
    for (const tell of keychain.opened) tell();
    await expect.poll(() => sql(`SELECT * FROM ${tokens} WHERE refresh_token <> ''`)).toHaveLength(1);
  });

  test('says what to set where there is no client id', async () => {
    const { connect } = await bed.start({ env: {} });
    expect(await connect(family, ADA)).toMatchObject({
      success: false,
      error: expect.stringMatching(/_CALENDAR_CLIENT_ID is not configured$/),
    });
  });
});

test('two accounts that see each other keep their own calendars, and a common meeting outlasts one of them', async () => {
  bed.services.addCalendar('ada', { owner: ADA, readers: [BOB] }, [
    googleEvent('hers', 60),
    googleEvent('both', 90),
  ]);
  bed.services.addCalendar('bob', { owner: BOB, readers: [ADA] }, [
    googleEvent('his', 60),
    googleEvent('both', 90),
  ]);
  const { connect, call, calendar } = await bed.start();
  await connect('gcal', ADA);
  await connect('gcal', BOB);
  expect(bed.events()).toEqual(['both', 'hers', 'his']);
  await call('gcalDisconnect', BOB);
  await call('gcalSyncEvents');
  expect(bed.events()).toEqual(['both', 'hers']);
  await calendar.giveUpAccess();
  const refreshToken = expect.stringMatching(/^refresh-/);
  expect([bed.events(), bed.services.revoked]).toEqual([[], [refreshToken, refreshToken]]);
});

test('a meeting to which two accounts are invited goes with its last copy, and counts by the better answer', async () => {
  const [start = '', end = ''] = [60, 90].map((minutes) =>
    new Date(Date.now() + minutes * 60_000).toISOString().slice(0, 19),
  );
  const copyOf = (email: string, responseStatus: string) =>
    googleEvent('both', 60, {
      ...{ start: { dateTime: `${start}Z` }, end: { dateTime: `${end}Z` } },
      attendees: [{ email, self: true, responseStatus }, { email: 'eve@example.org' }],
    });
  const hers = bed.services.addCalendar('ada', { owner: ADA }, [copyOf(ADA, 'accepted')]);
  const his = bed.services.addCalendar('bob', { owner: BOB }, [copyOf(BOB, 'declined')]);
  bed.services.addCalendar('work', { owner: 'ada@work.example' }, [
    graphEvent('twin', 60, { subject: 'both', start: { dateTime: start }, end: { dateTime: end } }),
  ]);
  const { connect, call } = await bed.start();
  await connect('gcal', ADA);
  await connect('gcal', BOB);
  await connect('mcal', 'ada@work.example');
  const upcoming = () =>
    bed.storage.database.calendars.getUpcomingEvents().map(({ id, calendar_id }) => [id, calendar_id]);
  expect(upcoming()).toEqual([['both', 'ada']]);
  his.changes.push(['both', null]);
  await call('gcalSyncEvents');
  expect(stored('both')).toMatchObject({ calendar_id: 'ada', self_response_status: 'accepted' });
  his.changes.push(['both', copyOf(BOB, 'accepted')]);
  hers.changes.push(['both', null]);
  await call('gcalSyncEvents');
  expect(stored('both')).toMatchObject({ calendar_id: 'bob' });
  his.changes.push(['both', null]);
  await call('gcalSyncEvents');
  expect(stored('both')).toBeNull();
});

test("an event of Google's is stored with its link, its people and the user's answer", async () => {
  const attendees = [
    { email: ADA, self: true, responseStatus: 'tentative' },
    { email: ' Bob@Example.org', displayName: 'Bob' },
    { email: 'room@example.org', resource: true },
  ];
  const location = 'Room 2 (https://us02web.zoom.us/j/123).';
  bed.services.addCalendar('own', { owner: ADA }, [
    googleEvent('talk', 60, { attendees, location, transparency: 'transparent' }),
    { id: 'trip', start: { date: '2031-05-01' }, end: { date: '2031-05-03' } },
  ]);
  const { connect, call } = await bed.start();
  await connect('gcal', ADA);
  expect([stored('talk'), stored('trip')]).toMatchObject([
    {
      hangout_link: 'https://us02web.zoom.us/j/123',
      availability_status: 'free',
      self_response_status: 'tentative',
      attendees_count: 3,
    },
    { summary: null, start_time: '2031-05-01', is_all_day: 1, attendees: null },
  ]);
  expect(JSON.parse(`${stored('talk')?.attendees}`)[2]).toEqual({
    email: 'room@example.org',
    displayName: null,
    responseStatus: null,
    self: false,
    kind: 'resource',
  });
  expect(await call('searchContacts', 'bo')).toMatchObject({
    contacts: [{ email: BOB, display_name: 'Bob' }],
  });
});

test("a bare occurrence of Microsoft's gets what its series has, and never wipes a whole one", async () => {
  const attendees = [
    { emailAddress: { address: ADA.toUpperCase() }, status: { response: 'tentativelyAccepted' } },
  ];
  bed.services.seriesMasters.set('weekly', { id: 'weekly', subject: 'Weekly', showAs: 'oof', attendees });
  const own = bed.services.addCalendar('own', { owner: ADA }, [
    graphEvent('first', 60, { seriesMasterId: 'weekly' }),
  ]);
  await (await bed.start()).connect('mcal', ADA);
  const first = stored('first');
  expect(first).toMatchObject({
    summary: 'Weekly',
    availability_status: 'unavailable',
    start_time: expect.stringMatching(/:\d\dZ$/),
  });
  expect(JSON.parse(`${first?.attendees}`)).toMatchObject([{ self: true, responseStatus: 'tentative' }]);

  bed.services.seriesMasters.clear();
  for (const id of ['first', 'second'])
    own.changes.push([id, graphEvent(id, 90, { seriesMasterId: 'weekly' })]);
  await bed.start();
  expect([stored('first'), stored('second')?.summary]).toEqual([first, null]);
  const [calendar] = bed.storage.database.calendars.microsoft.getCalendars();
  expect(calendar?.sync_token_expires_at).toBeLessThanOrEqual(Date.now() + 600_000);
});

test('a link to a further page takes the token nowhere else', async () => {
  const asked: string[] = [];
  const { connect } = await bed.start({
    async fetch(address, request) {
      asked.push(new URL(address).host);
      const away = { value: [], '@odata.nextLink': 'https://elsewhere.example/more' };
      return address.includes('/me/calendars?') ? Response.json(away) : bed.services.fetch(address, request);
    },
  });
  await connect('mcal', ADA);
  expect(asked).not.toContain('elsewhere.example');
});
