import type { SeenRequest } from './routes.ts';

/** The only keys that the stand-ins accept, by the slot that they are saved in. */
export const KEYS = {
  openai: 'test-key-openai-4f1c9a',
  anthropic: 'test-key-anthropic-77be02',
  gemini: 'test-key-gemini-0d93e5',
  groq: 'test-key-groq-b2a618',
  xai: 'test-key-xai-5ce740',
  mistral: 'test-key-mistral-e81f3b',
  openrouter: 'test-key-openrouter-29d6c4',
  tinfoil: 'test-key-tinfoil-a3075d',
  corti: 'test-key-corti-6b48f9',
  deepgram: 'test-key-deepgram-c95e21',
  assemblyai: 'test-key-assemblyai-1e7a86',
  'corti-client-secret': 'test-secret-corti-f40b7c',
  'custom-transcription': 'test-key-custom-83d2ae',
} as const;
export const CORTI_CLIENT_ID = 'test-client';
export const CORTI_TOKEN = 'test-token-corti-9a51d0';

export const AZURE_HOST = 'acme.openai.azure.com';
/** Stands for a server of the user's own with a public name. The one on loopback asks for no key. */
export const CUSTOM_HOST = 'models.example.org';
export const LOOPBACK = '127.0.0.1';

const bearer = (key: string) => ({ authorization: `Bearer ${key}` });

/** For each host the headers that open it; any one will do. */
const CREDENTIALS: Readonly<Record<string, Record<string, string>>> = {
  'api.openai.com': bearer(KEYS.openai),
  'api.anthropic.com': { ...bearer(KEYS.anthropic), 'x-api-key': KEYS.anthropic },
  'generativelanguage.googleapis.com': { 'x-goog-api-key': KEYS.gemini },
  'api.groq.com': bearer(KEYS.groq),
  'api.x.ai': bearer(KEYS.xai),
  'api.mistral.ai': bearer(KEYS.mistral),
  'openrouter.ai': bearer(KEYS.openrouter),
  'inference.tinfoil.sh': bearer(KEYS.tinfoil),
  'ai.eu.corti.app': bearer(KEYS.corti),
  'api.eu.corti.app': bearer(CORTI_TOKEN),
  'api.us.corti.app': bearer(CORTI_TOKEN),
  'auth.eu.corti.app': {},
  'auth.us.corti.app': {},
  'api.deepgram.com': { authorization: `Token ${KEYS.deepgram}` },
  'api.assemblyai.com': { authorization: KEYS.assemblyai },
  'streaming.assemblyai.com': { authorization: KEYS.assemblyai },
  'oauth2.googleapis.com': {},
  'www.googleapis.com': {},
  'login.microsoftonline.com': {},
  'graph.microsoft.com': {},
  [AZURE_HOST]: { 'api-key': KEYS['custom-transcription'] },
  [CUSTOM_HOST]: bearer(KEYS['custom-transcription']),
};

/** They ask for no key, and answer only what a test has scripted. */
const MODEL_HUBS = ['huggingface.co', 'cdn-lfs.hf.co'];

export const HOSTS = [...Object.keys(CREDENTIALS), ...MODEL_HUBS];

export const isAuthorized = ({ url, headers }: SeenRequest): boolean =>
  url.hostname === LOOPBACK ||
  Object.entries(CREDENTIALS[url.hostname] ?? {}).some(([name, value]) => headers.get(name) === value);

/** Repeats the wrong key, as some providers do. */
export function wrongKey({ url, headers }: SeenRequest): Response {
  const given = ['authorization', 'x-api-key', 'x-goog-api-key', 'api-key'].map((name) => headers.get(name));
  const message = `Incorrect API key provided: ${given.find(Boolean) ?? 'none'}`;
  return url.hostname.endsWith('googleapis.com')
    ? Response.json({ error: { message, details: [{ reason: 'API_KEY_INVALID' }] } }, { status: 400 })
    : Response.json({ error: { message } }, { status: 401 });
}
