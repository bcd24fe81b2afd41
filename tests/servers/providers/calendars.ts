// The calendar services of Google and Microsoft with their sign-ins, over one made world of accounts.
import { createHash, randomUUID } from 'node:crypto';
import { isAt, type Route, refusal, type SeenRequest } from './routes.ts';

/**
 * `#grant` expects these same values: the provider's name with `-client`, and a secret from
 * Google's client only.
 */
export const CALENDAR_CLIENTS = {
  GOOGLE_CALENDAR_CLIENT_ID: 'google-client',
  GOOGLE_CALENDAR_CLIENT_SECRET: 'google-secret',
  MICROSOFT_CALENDAR_CLIENT_ID: 'microsoft-client',
};

/** As its provider writes it. */
type MadeEvent = { id: string } & Record<string, unknown>;

export interface MadeCalendar {
  id: string;
  /** It is their primary calendar. */
  owner?: string;
  /**
   * Includes the owner, as access is decided by this list alone.
   */
  readers: string[];
  /** Every change since the beginning, so that a place in this list is a sync marker. Null removes the event. */
  changes: Array<[id: string, event: MadeEvent | null]>;
}

/**
 * So small that three items already take two pages.
 */
const PAGE = 2;
const GRAPH = 'https://graph.microsoft.com';

/**
 * `consent` gives out a code, `#grant` swaps it for tokens, and `#get` turns an access token back
 * into the email that decides which calendars are seen. The state is read anew at each request, so
 * a test can change it between two calls.
 */
export class CalendarServices {
  readonly calendars: MadeCalendar[] = [];
  readonly seriesMasters = new Map<string, object>();
  /**
   * Only a record of what clients asked to revoke. `endAccess` is what makes an account's tokens
   * stop working.
   */
  readonly revoked: string[] = [];
  /**
   * Told to the client as `expires_in`, and nothing more: no token here ends by the clock.
   */
  accessSeconds = 3600;
  /** Markers below this place in a calendar's changes are answered with 410. */
  forgottenBelow = 0;
  /**
   * The query of the sign-in page is kept with the code, because `#redeem` compares the challenge
   * and the redirect address with it.
   */
  readonly #codes = new Map<string, { email: string; asked: URLSearchParams }>();
  /**
   * Access and refresh tokens together, each with its account's email. Their prefixes tell them
   * apart.
   */
  readonly #tokens = new Map<string, string>();

  addCalendar(
    id: string,
    access: { owner?: string; readers?: string[] },
    events: MadeEvent[] = [],
  ): MadeCalendar {
    const readers = [access.owner ?? [], access.readers ?? []].flat();
    // The stored object itself is returned, so a test can push to its `changes` and the next sync
    // sees them. `readers` must follow the spread, or the list without the owner would win.
    const calendar = {
      id,
      ...access,
      readers,
      changes: events.map((event): [string, MadeEvent] => [event.id, event]),
    };
    this.calendars.push(calendar);
    return calendar;
  }

  /** Plays the user who agrees on the provider's page. Answers the address that the browser is sent back to. */
  consent(authorizeUrl: string, email: string): string {
    const asked = new URL(authorizeUrl).searchParams;
    if (asked.get('code_challenge_method') !== 'S256' || asked.get('response_type') !== 'code')
      throw new Error('Not a sign-in');
    const code = randomUUID();
    this.#codes.set(code, { email, asked });
    return `${asked.get('redirect_uri')}/?code=${code}&state=${asked.get('state')}`;
  }

  /** As after a changed password. */
  endAccess(email: string): void {
    // Takes the access and the refresh tokens alike, so a renewal fails too, with `invalid_grant`.
    for (const [token, owner] of this.#tokens) if (owner === email) this.#tokens.delete(token);
  }

  readonly routes: Route[] = [
    this.#post('oauth2.googleapis.com', '/token', (form) => this.#grant(form, 'google')),
    this.#post('login.microsoftonline.com', '/common/oauth2/v2.0/token', (form) =>
      this.#grant(form, 'microsoft'),
    ),
    this.#post('oauth2.googleapis.com', '/revoke', (form) =>
      Response.json({ count: this.revoked.push(`${form.get('token')}`) }),
    ),
    this.#get('www.googleapis.com', /\/calendarList$/, (email, url) => {
      // Without a token this is `Number(null)`, which is 0. Three calendars give two items and the
      // token 2, then one item and no token.
      const from = Number(url.searchParams.get('pageToken'));
      const seen = this.#seenBy(email);
      const items = seen.slice(from, from + PAGE).map(({ id, owner }) => ({
        id,
        summary: id,
        ...(owner === email && { primary: true }),
      }));
      return { items, ...(from + PAGE < seen.length && { nextPageToken: `${from + PAGE}` }) };
    }),
    this.#get('www.googleapis.com', /\/events$/, (email, url) => {
      const query = url.searchParams;
      if (query.has('syncToken') && query.has('timeMin')) return refusal(400, 'A sync token takes no bounds');
      const page = this.#page(email, url, query.get('syncToken'), query.get('pageToken'));
      if (page instanceof Response) return page;
      const items = page.changes.map(([id, event]) => event ?? { id, status: 'cancelled' });
      // A page carries either a token for the next page or, if it is the last, the marker for the
      // next sync, but never both.
      return { items, ...(page.next ? { nextPageToken: page.next } : { nextSyncToken: page.marker }) };
    }),
    this.#get('graph.microsoft.com', '/v1.0/me', (email) => ({ mail: null, userPrincipalName: email })),
    this.#get('graph.microsoft.com', '/v1.0/me/calendars', (email) => ({
      value: this.#seenBy(email).map(({ id, owner }) => ({
        id,
        name: id,
        hexColor: '',
        isDefaultCalendar: owner === email,
      })),
    })),
    this.#get('graph.microsoft.com', /\/calendarView\/delta$/, (email, url) => {
      const since = url.searchParams.get('$deltatoken');
      const page = this.#page(email, url, since, url.searchParams.get('$skiptoken'));
      if (page instanceof Response) return page;
      // The next link takes `$deltatoken` along. Without it the second page would count as a first
      // full reading: it would start from the oldest change and leave out the removals.
      const link = (query: string) => `${GRAPH}${url.pathname}?${query}`;
      return {
        value: page.changes.map(([id, event]) => event ?? { id, '@removed': { reason: 'deleted' } }),
        ...(page.next
          ? { '@odata.nextLink': link(`$skiptoken=${page.next}${since ? `&$deltatoken=${since}` : ''}`) }
          : { '@odata.deltaLink': link(`$deltatoken=${page.marker}`) }),
      };
    }),
    this.#get(
      'graph.microsoft.com',
      /\/events\/[^/]+$/,
      (_email, { pathname }) =>
        this.seriesMasters.get(pathname.split('/').at(-1) ?? '') ?? refusal(404, 'No such series'),
    ),
  ];

  /** For a test in one process, in place of the network. */
  readonly fetch = async (address: string, init: RequestInit = {}): Promise<Response> => {
    const request = new Request(address, init);
    const seen = {
      method: request.method,
      url: new URL(address),
      headers: request.headers,
      body: Buffer.from(await request.arrayBuffer()),
    };
    // The first route that fits wins. The world is passed empty, which is enough because these
    // routes read only the request.
    const route = this.routes.find((known) => known.method === seen.method && isAt(known, seen.url));
    return route?.answer(seen, {} as never) ?? refusal(404, `Nothing at ${address}`);
  };

  #seenBy(email: string): MadeCalendar[] {
    return this.calendars.filter(({ readers }) => readers.includes(email));
  }

  #post(host: string, path: string, answer: (form: URLSearchParams) => Response): Route {
    return {
      host,
      path,
      method: 'POST',
      open: true,
      answer: ({ body }) => answer(new URLSearchParams(body.toString())),
    };
  }

  /**
   * Makes a route for a signed-in account. `read` returns either a plain object, sent as JSON, or
   * a finished response such as a refusal, which passes through as it is.
   */
  #get(host: string, path: Route['path'], read: (email: string, url: URL) => object): Route {
    const answer = ({ url, headers }: SeenRequest) => {
      const token = headers.get('authorization')?.replace('Bearer ', '') ?? '';
      // Refresh tokens are in the same map, so the prefix is what keeps one from opening a
      // calendar.
      const email = token.startsWith('access-') && this.#tokens.get(token);
      if (!email) return refusal(401, 'Invalid credentials');
      if (url.origin === GRAPH && headers.get('prefer') !== 'outlook.timezone="UTC"')
        return refusal(400, 'In which zone?');
      const body = read(email, url);
      return body instanceof Response ? body : Response.json(body);
    };
    return { host, path, method: 'GET', open: true, answer };
  }

  /**
   * Serves both providers: `since` is a place in the calendar's raw changes, while `from` is a
   * place in the reduced list made from them. A calendar that the account may not read gets the
   * same 404 as one that does not exist.
   */
  #page(email: string, url: URL, since: string | null, from: string | null) {
    const id = decodeURIComponent(/\/calendars\/([^/]+)/.exec(url.pathname)?.[1] ?? '');
    const calendar = this.#seenBy(email).find((known) => known.id === id);
    if (!calendar) return refusal(404, 'Not Found');
    if (since && Number(since) < this.forgottenBelow) return refusal(410, 'Sync token is no longer valid');
    // The map keeps only the last change of each id. Take the changes a, b, then a removed: a
    // first reading gives b alone, as a removal means nothing to a new reader, while a sync from
    // marker 1 gives b and the removal of a.
    const changes = [...new Map(calendar.changes.slice(Number(since)))].filter(([, event]) => since || event);
    const end = Number(from) + PAGE;
    // The marker counts the raw changes, not the reduced ones, so that it fits the `slice` above
    // when it comes back as `since`.
    return {
      changes: changes.slice(Number(from), end),
      next: end < changes.length && `${end}`,
      marker: `${calendar.changes.length}`,
    };
  }

  /** Microsoft's refresh tokens are good for one use, and its work accounts claim no address. */
  #grant(form: URLSearchParams, provider: 'google' | 'microsoft'): Response {
    const isGoogle = provider === 'google';
    // A field that is not sent reads as null, so a Microsoft client passes only if it sends no
    // secret.
    const isClient =
      form.get('client_id') === `${provider}-client` &&
      form.get('client_secret') === (isGoogle ? 'google-secret' : null);
    const refreshToken = form.get('refresh_token');
    // An unknown client stops here, before `#redeem`, so its attempt does not use up the code.
    const email = isClient && (refreshToken ? this.#tokens.get(refreshToken) : this.#redeem(form));
    if (!email)
      return Response.json({ error: isClient ? 'invalid_grant' : 'invalid_client' }, { status: 400 });
    if (refreshToken && !isGoogle) this.#tokens.delete(refreshToken);
    const issue = (kind: string) => {
      const token = `${kind}-${randomUUID()}`;
      this.#tokens.set(token, email);
      return token;
    };
    // A Google renewal brings no new refresh token, as the old one stays good. In the ID token
    // only the middle part holds data; the head and the signature are plain words, so it cannot be
    // verified.
    return Response.json({
      access_token: issue('access'),
      expires_in: this.accessSeconds,
      ...(!(isGoogle && refreshToken) && { refresh_token: issue('refresh') }),
      id_token: `head.${Buffer.from(JSON.stringify(isGoogle ? { email } : {})).toString('base64url')}.signature`,
    });
  }

  /**
   * The code is deleted before the checks, so one wrong verifier spends it. The verifier's SHA-256
   * in base64url must equal the challenge from the sign-in page, and the redirect address must be
   * the same in both steps.
   */
  #redeem(form: URLSearchParams): string | undefined {
    const code = `${form.get('code')}`;
    const { email, asked } = this.#codes.get(code) ?? {};
    this.#codes.delete(code);
    const challenge = createHash('sha256')
      .update(`${form.get('code_verifier')}`)
      .digest('base64url');
    return asked?.get('code_challenge') === challenge &&
      asked.get('redirect_uri') === form.get('redirect_uri')
      ? email
      : undefined;
  }
}

/**
 * Counted from the moment of the call. The text ends in milliseconds and `Z`; `graphEvent` turns
 * `.250Z` into `.2500000`, seven decimals and no zone.
 */
const inMinutes = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString();

/**
 * `more` is spread last, so it can replace any field, the times included.
 */
export const googleEvent = (id: string, startsInMinutes: number, more: object = {}): MadeEvent => ({
  id,
  summary: id,
  start: { dateTime: inMinutes(startsInMinutes) },
  end: { dateTime: inMinutes(startsInMinutes + 30) },
  ...more,
});

/** Without a subject it is a bare occurrence of a series. */
export const graphEvent = (
  id: string,
  startsInMinutes: number,
  more: object = { subject: id },
): MadeEvent => ({
  id,
  start: { dateTime: inMinutes(startsInMinutes).replace('Z', '0000') },
  end: { dateTime: inMinutes(startsInMinutes + 30).replace('Z', '0000') },
  ...more,
});
