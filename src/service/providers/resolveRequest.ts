/*
 * Decides for one request the address, the method and the headers that really go out. After the
 * common checks it takes one of three routes: the cloud's own origin gets the device token, a
 * direct request keeps the window's credentials, and any other gets a stored key chosen by origin
 * or by a named custom slot. Headers pass through as lower-case pairs and become a record at the
 * end of each route, with the service's credential laid over them last.
 */
import type { HeaderList, ProviderProxyRequestPayload } from '../../shared/bridge/providerProxy.ts';
import {
  ANTHROPIC_VERSION,
  AUTH_HEADERS,
  credentialsIn,
  type KeyScheme,
  keyHeaders,
  PROVIDER_ORIGINS,
} from '../../shared/config/providerOrigins.ts';
import { parseSavedKeyPlaceholder, SECRET_SLOT_BY_BASE } from '../../shared/config/secretSlots.ts';
import { isAzureOpenAIEndpoint, isSecureHttpEndpoint, parseUrl } from '../../shared/config/urlUtils.ts';
import type { ProviderKeys } from './providerKeys.ts';
import { checkedTarget, ProviderProxyError } from './providerProxyError.ts';

/** What the account lends to the proxy. Without it Orvane Cloud cannot be reached. */
export interface OrvaneCloudHooks {
  /** Null when no cloud service is configured. */
  chatUrl(): string | null;
  /** Null when signed out. */
  deviceToken(): string | null | Promise<string | null>;
  /** The cloud no longer knows this token. */
  onUnauthorized(token: string): void;
}

export interface ResolveNeeds {
  keys: Pick<ProviderKeys, 'read' | 'customKeyFor'>;
  orvaneCloud?: OrvaneCloudHooks | undefined;
}

export interface ResolvedRequest {
  url: URL;
  method: string;
  headers: Record<string, string>;
  /** For a 401. */
  onUnauthorized?(): void;
}

/**
 * `offered` holds the window's headers with lower-case names, still unfiltered; each route decides
 * what it drops.
 */
type Outgoing = Pick<ResolvedRequest, 'url' | 'method'> & { offered: HeaderList };

const ALLOWED_METHODS = new Set(['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE']);
/**
 * Dropped on every route. Most belong to the connection, which the sending client manages itself.
 */
const TRANSPORT_HEADERS = new Set([
  'host',
  'connection',
  'content-length',
  'transfer-encoding',
  'keep-alive',
  'upgrade',
  'expect',
  'anthropic-dangerous-direct-browser-access',
]);

const isOurs = (name: string) => name.startsWith('x-orvane-');
const isCredential = (name: string) => AUTH_HEADERS.has(name);

/**
 * Accepts a list of pairs or a plain object, and nothing at all gives an empty list.
 * ['Authorization', 5] becomes ['authorization', '5'], while a pair with a null value is left out.
 * The later filters compare lower-case names and depend on this.
 */
function headerEntries(headers: unknown): HeaderList {
  const entries: unknown[] = Array.isArray(headers) ? headers : Object.entries(Object(headers));
  return entries.flatMap((entry): HeaderList => {
    const [name, value] = Array.isArray(entry) ? entry : [];
    return typeof name === 'string' && value !== null && value !== undefined
      ? [[name.toLowerCase(), String(value)]]
      : [];
  });
}

/**
 * When a name occurs twice, the later value wins, as the result is a plain record.
 */
const headersWithout = (offered: HeaderList, ...unwanted: Array<(name: string) => boolean>) =>
  Object.fromEntries(
    offered.filter(([name]) => !TRANSPORT_HEADERS.has(name) && !unwanted.some((test) => test(name))),
  );

/**
 * Mentions the origin alone, so a key in the query does not get into the message.
 */
const notAllowed = ({ origin }: URL) =>
  new ProviderProxyError(
    'ORIGIN_NOT_ALLOWED',
    `Requests to ${origin} are not allowed through the provider proxy`,
  );

/**
 * Credentials that the window offered stay in place here, as it asked to use its own; just the
 * internal headers are taken out. The address must count as a secure endpoint first.
 */
function directRequest({ url, method, offered }: Outgoing): ResolvedRequest {
  if (!isSecureHttpEndpoint(url.href)) throw notAllowed(url);
  return { url, method, headers: headersWithout(offered, isOurs) };
}

/** The device token opens the whole account, so a window gets it for this one request only. */
async function cloudRequest(
  { url, method, offered }: Outgoing,
  cloud: OrvaneCloudHooks,
): Promise<ResolvedRequest> {
  // Origin plus path leaves the query out of the comparison, which is why the query is tested
  // separately.
  if (method !== 'POST' || url.search !== '' || url.origin + url.pathname !== cloud.chatUrl()) {
    throw new ProviderProxyError(
      'ORIGIN_NOT_ALLOWED',
      'Only Orvane Cloud chat completions go through the provider proxy',
    );
  }
  const token = await cloud.deviceToken();
  if (!token) throw new ProviderProxyError('ORVANE_SIGNED_OUT', 'Sign in to use Orvane Cloud');
  // The token is laid over last. Internal headers stay, because here they reach the service they
  // are meant for.
  const headers = { ...headersWithout(offered, isCredential), ...keyHeaders('bearer', token) };
  // Holds on to the token that was sent, so the hook learns which one was refused even if another
  // is in use by then.
  return { url, method, headers, onUnauthorized: () => cloud.onUnauthorized(token) };
}

/**
 * At OpenAI's origin a placeholder for anthropic is no custom slot, so the origin's own slot is
 * used. At its own host a custom slot gives its key. At a server that is neither, the custom
 * lookup gives null, and the request goes out without credentials.
 */
async function keyedRequest(
  { url, method, offered }: Outgoing,
  { keys }: ResolveNeeds,
): Promise<ResolvedRequest> {
  const provider = PROVIDER_ORIGINS.get(url.origin);
  // Some clients send their key in the query instead of a header, so both are searched; the first
  // placeholder found counts.
  const named = [...credentialsIn(offered), url.searchParams.get('key')]
    .map(parseSavedKeyPlaceholder)
    .find(Boolean);
  // Deleting a parameter writes the whole query anew, with %20 turned into +, so an address
  // without `key` is left as it came.
  if (url.searchParams.has('key')) url.searchParams.delete('key');
  const custom = named && SECRET_SLOT_BY_BASE[named].custom ? named : null;
  const customKey = custom && (await keys.customKeyFor(custom, url.href));
  // Null means that no custom slot was named or that its key does not belong to this address. Any
  // other empty result keeps the custom slot and ends below as a missing key.
  const slot = customKey === null ? provider?.slot : custom;
  if (!slot) {
    if (!custom) throw notAllowed(url);
    return directRequest({ url, method, offered: offered.filter(([name]) => !isCredential(name)) });
  }
  const key = customKey ?? (await keys.read(slot));
  if (!key) throw new ProviderProxyError('API_KEY_MISSING', `No API key saved for ${slot}`);

  const scheme: KeyScheme = provider?.scheme ?? (isAzureOpenAIEndpoint(url.href) ? 'azure' : 'bearer');
  // The version comes first, so one that the window sent can replace it. The key comes last, so
  // nothing offered can.
  const headers = {
    ...(scheme === 'anthropic' && { 'anthropic-version': ANTHROPIC_VERSION }),
    ...headersWithout(offered, isCredential, isOurs),
    ...keyHeaders(scheme, key),
  };
  return { url, method, headers };
}

/** Where a window's request goes and with which credential. The service chooses that, never the window. */
export async function resolveRequest(
  asked: Pick<ProviderProxyRequestPayload, 'url' | 'method' | 'headers' | 'direct'>,
  needs: ResolveNeeds,
): Promise<ResolvedRequest> {
  const url = checkedTarget(asked.url);
  // An empty method counts as GET, and 'post' is accepted as POST.
  const method = String(asked.method || 'GET').toUpperCase();
  if (!ALLOWED_METHODS.has(method))
    throw new ProviderProxyError('INVALID_METHOD', `Method ${method} is not allowed`);
  const outgoing = { url, method, offered: headerEntries(asked.headers) };
  const cloud = needs.orvaneCloud;
  // Tested before `direct`, so that flag cannot lead around the cloud's narrower rule.
  if (cloud && parseUrl(cloud.chatUrl() ?? '')?.origin === url.origin) return cloudRequest(outgoing, cloud);
  // Only a real `true` counts; a truthy value such as 'true' takes the keyed route.
  return asked.direct === true ? directRequest(outgoing) : keyedRequest(outgoing, needs);
}
