import { randomUUID } from 'node:crypto';
import { AZURE_HOST, CORTI_CLIENT_ID, CORTI_TOKEN, KEYS } from './accounts.ts';
import { eventStream, formOf, jsonOf, type Route, refusal, type SeenRequest, type World } from './routes.ts';

const COMMON_FIELDS = ['file', 'model', 'language', 'prompt', 'response_format'];
/** Each provider refuses the fields of the others. */
const FIELDS: Readonly<Record<string, readonly string[]>> = {
  'api.openai.com': [...COMMON_FIELDS, 'keywords[]', 'stream', 'chunking_strategy'],
  'api.mistral.ai': ['file', 'model', 'language', 'context_bias', 'diarize', 'timestamp_granularities'],
  'api.groq.com': COMMON_FIELDS,
  'inference.tinfoil.sh': COMMON_FIELDS,
  'api.x.ai': ['file', 'language', 'format', 'keyterm'],
};
const GROQ_PROMPT_LIMIT = 896;

function faultOf(form: FormData, host: string): string | undefined {
  const known = FIELDS[host] ?? [...form.keys()];
  const file = form.get('file');
  if (!(file instanceof File) || file.size === 0) return 'A file is required';
  if (!/\.(webm|wav|mp3|mp4|m4a|ogg|flac)$/.test(file.name)) return `Unsupported file: ${file.name}`;
  if (host in FIELDS && known.includes('model') && !form.get('model')) return 'A model is required';
  if (host === 'api.groq.com' && String(form.get('prompt')).length > GROQ_PROMPT_LIMIT)
    return 'The prompt is too long';
  if (form.getAll('keywords[]').some((word) => /[<>\n]/.test(String(word)))) return 'Invalid keyword';
  const stray = [...form.keys()].find((name) => !known.includes(name));
  return stray && `Unknown field: ${stray}`;
}

async function transcribeForm(request: SeenRequest, { heard: text }: World): Promise<Response> {
  const form = await formOf(request);
  const fault = faultOf(form, request.url.hostname);
  if (fault) return refusal(400, fault);
  if (form.get('stream') === 'true') {
    const deltas = text.split(/(?= )/).map((delta) => ({ type: 'transcript.text.delta', delta }));
    return eventStream([...deltas, { type: 'transcript.text.done', text }, '[DONE]']);
  }
  const segment = { text, start: 0.5, end: 62 };
  if (form.get('response_format') === 'diarized_json' || form.get('diarize') === 'true') {
    return Response.json({ text, segments: [{ ...segment, speaker: 'A' }] });
  }
  const timed = form.get('response_format') === 'verbose_json' || form.has('timestamp_granularities');
  return Response.json({ text, ...(timed && { segments: [segment] }) });
}

function geminiInteraction(request: SeenRequest, { heard }: World): Response {
  const { model, input } = jsonOf(request);
  if (model !== 'gemini-3.5-transcribe') return refusal(404, `${model} takes no interactions`);
  if (!/^audio\/(webm|wav|mp3|aac|ogg|flac)$/.test(input[0].mime_type))
    return refusal(400, 'Unsupported type');
  return Response.json({ status: 'completed', steps: [{ content: [{ type: 'text', text: heard }] }] });
}

function cortiToken({ body }: SeenRequest): Response {
  const form = new URLSearchParams(body.toString());
  const known =
    form.get('client_id') === CORTI_CLIENT_ID && form.get('client_secret') === KEYS['corti-client-secret'];
  return known && form.get('grant_type') === 'client_credentials'
    ? Response.json({ access_token: CORTI_TOKEN, expires_in: 300, token_type: 'Bearer' })
    : refusal(401, `Unknown client secret ${form.get('client_secret')}`);
}

const corti = (method: Route['method'], path: string | RegExp, reply: (world: World) => object): Route => ({
  host: /^api\.(eu|us)\.corti\.app$/,
  method,
  path,
  answer: ({ headers }, world) =>
    headers.has('tenant-name') ? Response.json(reply(world)) : refusal(400, 'Tenant-Name is required'),
});

function modelList({ url }: SeenRequest, { models }: World): Response {
  if (url.hostname.endsWith('googleapis.com')) {
    return Response.json({ models: models.map((id) => ({ name: `models/${id}` })) });
  }
  return Response.json({
    data: models.map((id) => ({ id, type: 'chat', endpoints: ['/v1/chat/completions'] })),
  });
}

const ANY_HOST = /./;

export const batchSpeechRoutes: Route[] = [
  {
    host: ANY_HOST,
    method: 'POST',
    path: /^(\/openai)?\/v1\/audio\/transcriptions$/,
    answer: transcribeForm,
  },
  {
    host: AZURE_HOST,
    method: 'POST',
    path: /^\/openai\/deployments\/[^/]+\/audio\/transcriptions$/,
    answer: transcribeForm,
  },
  { host: 'api.x.ai', method: 'POST', path: '/v1/stt', answer: transcribeForm },
  { host: /googleapis/, method: 'POST', path: '/v1beta/interactions', answer: geminiInteraction },
  {
    host: /^auth\.(eu|us)\.corti\.app$/,
    method: 'POST',
    path: /^\/realms\/[\w-]+\/protocol\/openid-connect\/token$/,
    open: true,
    answer: cortiToken,
  },
  corti('POST', '/v2/interactions/', () => ({ interactionId: randomUUID() })),
  corti('POST', /^\/v2\/interactions\/[\w-]+\/recordings\/$/, () => ({ recordingId: randomUUID() })),
  corti('POST', /^\/v2\/interactions\/[\w-]+\/transcripts\/$/, ({ heard }) => ({
    transcripts: [{ text: heard }],
  })),
  corti('DELETE', /^\/v2\/interactions\/[\w-]+$/, () => ({})),
  { host: /openrouter|tinfoil/, method: 'GET', path: /\/v1\/models$/, open: true, answer: modelList },
  { host: ANY_HOST, method: 'GET', path: /\/v1(beta)?\/models$/, answer: modelList },
  {
    host: 'api.assemblyai.com',
    method: 'GET',
    path: '/v2/transcript',
    answer: () => Response.json({ transcripts: [] }),
  },
  {
    host: 'streaming.assemblyai.com',
    method: 'GET',
    path: '/v3/token',
    answer: () => Response.json({ token: `temporary-${randomUUID()}`, expires_in_seconds: 60 }),
  },
];
