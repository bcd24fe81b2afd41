export const DEFAULT_AZURE_TRANSCRIPTION_API_VERSION = '2025-03-01-preview';

const AZURE_DOMAINS = ['.openai.azure.com', '.cognitiveservices.azure.com', '.services.ai.azure.com'];
const LOCAL_NAMES = ['localhost', '0.0.0.0', '::1'];
/** Multicast DNS, and the device names of a Tailscale network. */
const LOCAL_DOMAINS = ['.local', '.ts.net'];
const PRIVATE_IPV6 = /^(fe[89ab]|f[cd])/;
/** The first octet, and the range of the second. */
const PRIVATE_IPV4 = [
  [127, 0, 255],
  [10, 0, 255],
  [192, 168, 168],
  [172, 16, 31],
  [100, 64, 127],
  [169, 254, 254],
] as const;

export const parseUrl = (address: string): URL | null => (URL.canParse(address) ? new URL(address) : null);

const isOctet = (label: string): boolean => /^(0|[1-9]\d{0,2})$/.test(label) && Number(label) <= 255;

/** Whether a host lies in the user's own network, where plain HTTP will do. */
export function isPrivateHost(hostname: string): boolean {
  const host = hostname.toLowerCase().replace(/^\[|\]$/g, '');
  if (LOCAL_NAMES.includes(host)) return true;
  const labels = host.split('.');
  if (labels.length === 4 && labels.every(isOctet)) {
    const [first, second = 0] = labels.map(Number);
    return PRIVATE_IPV4.some(([octet, from, to]) => first === octet && second >= from && second <= to);
  }
  return host.includes(':') ? PRIVATE_IPV6.test(host) : LOCAL_DOMAINS.some((domain) => host.endsWith(domain));
}

export function isSecureHttpEndpoint(address: string): boolean {
  const url = parseUrl(address);
  return url?.protocol === 'https:' || (url?.protocol === 'http:' && isPrivateHost(url.hostname));
}

export function ensureHttpsScheme(address: string): string {
  const trimmed = address.trim();
  return trimmed === '' || trimmed.includes('://') ? trimmed : `https://${trimmed}`;
}

/** For a server that can't be asked how it is spoken to: at home that is plain HTTP nearly always. */
export function withLikelyScheme(address: string): string {
  const secure = ensureHttpsScheme(address);
  const isOpen = !address.includes('://') && isPrivateHost(parseUrl(secure)?.hostname ?? '');
  return isOpen ? secure.replace(/^https/, 'http') : secure;
}

/** Of an address with or without its scheme. */
export const hostOf = (address: string): string | undefined =>
  parseUrl(ensureHttpsScheme(address))?.hostname.toLowerCase();

/** The address, with or without its scheme, names the domain or a host below it. */
export function hostMatchesDomain(address: string | null | undefined, domain: string): boolean {
  const host = hostOf(address ?? '');
  return host !== undefined && (host === domain || host.endsWith(`.${domain}`));
}

/** Such an endpoint takes its key in the `api-key` header. */
export function isAzureOpenAIEndpoint(address: string): boolean {
  const host = parseUrl(address)?.hostname.toLowerCase() ?? '';
  return AZURE_DOMAINS.some((domain) => host.endsWith(domain));
}

/** Azure routes by the deployment in the path. A whole address that the user pinned is left alone. */
export function buildAzureTranscriptionUrl(base: string, deployment: string, apiVersion = ''): string | null {
  const url = parseUrl(base);
  if (!url) return null;
  if (/\/audio\/(transcriptions|translations)\/*$/i.test(url.pathname)) return url.href;
  if (!deployment.trim()) return null;
  const version =
    url.searchParams.get('api-version') || apiVersion.trim() || DEFAULT_AZURE_TRANSCRIPTION_API_VERSION;
  const path = `/openai/deployments/${encodeURIComponent(deployment.trim())}/audio/transcriptions`;
  return `${url.origin}${path}?api-version=${encodeURIComponent(version)}`;
}
