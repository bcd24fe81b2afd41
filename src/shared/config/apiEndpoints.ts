/** Baked into both bundles by a build that is meant for a gateway. */
declare const BUILD_ADDRESSES: Readonly<Record<string, string | undefined>> | undefined;

export const PUBLIC_OPENAI_BASE = 'https://api.openai.com/v1';

/** What users paste along with a base, in the order in which it is cut off. */
const REQUEST_PATHS = [
  'chat/completions',
  'responses',
  'models',
  'audio/transcriptions',
  'audio/translations',
];
const SUFFIX_RULES = REQUEST_PATHS.flatMap((path) => [
  { suffix: new RegExp(`/v1/${path}$`, 'i'), replacement: '/v1' },
  { suffix: new RegExp(`/${path}$`, 'i'), replacement: '' },
]);

/** A gateway's query, such as its API version, and a fragment stay behind whatever happens to the path. */
function splitDecorators(url: string): [path: string, decorators: string] {
  const start = url.search(/[?#]/);
  return start < 0 ? [url, ''] : [url.slice(0, start), url.slice(start)];
}

const withoutTrailingSlashes = (path: string): string => path.replace(/\/+$/, '');

/** The base of a pasted address: without the path of a known request and without trailing slashes. */
export function normalizeBaseUrl(value?: string | null): string {
  let [path, decorators] = splitDecorators(value?.trim() ?? '');
  for (const { suffix, replacement } of SUFFIX_RULES) {
    if (suffix.test(path)) path = withoutTrailingSlashes(path.replace(suffix, replacement));
  }
  return withoutTrailingSlashes(path) + decorators;
}

export function buildApiUrl(base: string | null | undefined, path: string): string {
  const [basePath, decorators] = splitDecorators(normalizeBaseUrl(base) || PUBLIC_OPENAI_BASE);
  return basePath + (path === '' || path.startsWith('/') ? path : `/${path}`) + decorators;
}

export function ensureV1Suffix(base: string): string {
  if (!base) return base;
  const [path, decorators] = splitDecorators(normalizeBaseUrl(base) || base);
  return (path.endsWith('/v1') ? path : `${path}/v1`) + decorators;
}

/** The bases under which an OpenAI-compatible server may list its models, the likeliest first. */
export function getModelListBaseCandidates(base?: string | null): string[] {
  const normalized = normalizeBaseUrl(base);
  if (!normalized) return [];
  const [path, decorators] = splitDecorators(normalized);
  const nativeRoot = /^(.+?)\/api\/v[01]$/i.exec(path)?.[1];
  return [
    ...new Set([normalized, nativeRoot ? `${nativeRoot}/v1${decorators}` : ensureV1Suffix(normalized)]),
  ];
}

const builtIn = (...names: string[]): string | undefined =>
  typeof BUILD_ADDRESSES === 'undefined'
    ? undefined
    : names.map((name) => normalizeBaseUrl(BUILD_ADDRESSES[name])).find(Boolean);

const OPENAI_BASE = builtIn('ORVANE_OPENAI_BASE_URL', 'OPENAI_BASE_URL') ?? PUBLIC_OPENAI_BASE;

/** Where a provider's requests go unless the user names another address. */
export const API_ENDPOINTS = {
  OPENAI_BASE,
  ANTHROPIC_BASE: 'https://api.anthropic.com/v1',
  GEMINI: 'https://generativelanguage.googleapis.com/v1beta',
  GROQ_BASE: 'https://api.groq.com/openai/v1',
  XAI_BASE: 'https://api.x.ai/v1',
  MISTRAL_BASE: 'https://api.mistral.ai/v1',
  CORTI_MODELS_BASE: 'https://ai.eu.corti.app/v1',
  OPENROUTER_BASE: 'https://openrouter.ai/api/v1',
  TINFOIL_BASE: 'https://inference.tinfoil.sh/v1',
  TRANSCRIPTION_BASE: builtIn('ORVANE_TRANSCRIPTION_BASE_URL', 'WHISPER_BASE_URL') ?? OPENAI_BASE,
} as const;

/** A picker with more entries than this offers a search. */
export const LIST_SEARCH_THRESHOLD = 12;
