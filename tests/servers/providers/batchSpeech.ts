/*
 * Answers uploads of recorded speech, Gemini interactions and requests for model lists, each in
 * the shape its provider uses. The form uploads share one handler: it asks first whether the model
 * is gone, then checks the form against the host's own fields, and only then answers. No audio is
 * decoded, since the text comes from `heard` in the world that the test sets up. The routes at the
 * end tie these handlers to hosts and paths, with Corti's own routes among them.
 */
import { randomUUID } from 'node:crypto';
import { AZURE_HOST } from './accounts.ts';
import { goneModel, noteStorage } from './chatFormat.ts';
import { cortiRoutes } from './cortiRecordings.ts';
import { eventStream, formOf, jsonOf, type Route, refusal, type SeenRequest, type World } from './routes.ts';

const COMMON_FIELDS = ['file', 'model', 'language', 'prompt', 'response_format'];
/** Each provider refuses the fields of the others. */
const FIELDS: Readonly<Record<string, readonly string[]>> = {
  'api.openai.com': ['file', 'model', 'languages[]', 'prompt', 'keywords[]', 'stream', 'response_format'],
  'api.mistral.ai': [
    ...['file', 'model', 'language', 'context_bias', 'diarize', 'timestamp_granularities'],
    'stream',
  ],
  'api.groq.com': COMMON_FIELDS,
  'inference.tinfoil.sh': COMMON_FIELDS,
  'api.x.ai': ['file', 'language', 'format', 'keyterm'],
};
const GROQ_PROMPT_LIMIT = 896;

/**
 * Gives the first fault found, or undefined for a good form, so the order of the checks decides
 * which message a form with two faults gets. A host without an entry in `FIELDS`, such as Azure's,
 * has its own keys taken as known: it can have no stray field and needs no model.
 */
function faultOf(form: FormData, host: string): string | undefined {
  const known = FIELDS[host] ?? [...form.keys()];
  const file = form.get('file');
  if (!(file instanceof File) || file.size === 0) return 'A file is required';
  if (!/\.(webm|wav|mp3|mp4|m4a|ogg|flac)$/.test(file.name)) return `Unsupported file: ${file.name}`;
  // The list for `api.x.ai` holds no `model`, so that host passes here without one.
  if (host in FIELDS && known.includes('model') && !form.get('model')) return 'A model is required';
  // A missing prompt turns into the text `null`, four characters long, and so passes.
  if (host === 'api.groq.com' && String(form.get('prompt')).length > GROQ_PROMPT_LIMIT)
    return 'The prompt is too long';
  if (form.getAll('keywords[]').some((word) => /[<>\n]/.test(String(word)))) return 'Invalid keyword';
  // A form keeps its fields in the order they were added, so the last key shows whether anything
  // followed the file.
  if (host === 'api.x.ai' && [...form.keys()].at(-1) !== 'file') return 'The file must come last';
  const stray = [...form.keys()].find((name) => !known.includes(name));
  return stray && `Unknown field: ${stray}`;
}

async function transcribeForm(request: SeenRequest, world: World): Promise<Response> {
  const { heard: text } = world;
  const form = await formOf(request);
  const { hostname } = request.url;
  // This runs before the form is checked, so a gone model is reported even if the form has other
  // faults.
  const gone = goneModel(world, hostname, String(form.get('model')));
  if (gone) return gone;
  const fault = faultOf(form, hostname);
  if (fault) return refusal(400, fault);
  if (form.get('stream') === 'true') {
    // The split falls before each space and keeps it: `good day all` gives `good`, ` day` and `
    // all`, which join up to the exact text again.
    const deltas = text.split(/(?= )/).map((delta) => ({ type: 'transcript.text.delta', delta }));
    return eventStream([...deltas, { type: 'transcript.text.done', text }, '[DONE]']);
  }
  const segment = { text, start: 0.5, end: 62 };
  if (hostname === 'api.mistral.ai') {
    // Without `diarize` this is false, which spreads to nothing, so the segment then has no
    // speaker.
    const speaker = form.get('diarize') === 'true' && { speaker_id: 'speaker_1' };
    const segments = form.has('timestamp_granularities') ? [{ ...segment, ...speaker }] : [];
    const usage = { prompt_tokens: 1, completion_tokens: 1, total_tokens: 2 };
    return Response.json({ model: form.get('model'), text, language: null, segments, usage });
  }
  const timed = form.get('response_format') === 'verbose_json' || form.has('timestamp_granularities');
  return Response.json({ text, ...(timed && { segments: [segment] }) });
}

function geminiInteraction(request: SeenRequest, world: World): Response {
  const { model, input, store } = jsonOf(request);
  // Noted before any refusal, so a refused request counts too.
  noteStorage(world, store);
  if (model !== 'gemini-3.5-transcribe') return refusal(404, `${model} takes no interactions`);
  // The pattern is anchored at both ends, so a type with parameters, such as
  // `audio/webm;codecs=opus`, is refused.
  if (!/^audio\/(webm|wav|mp3|aac|ogg|flac)$/.test(input[0].mime_type))
    return refusal(400, 'Unsupported type');
  return Response.json({ status: 'completed', steps: [{ content: [{ type: 'text', text: world.heard }] }] });
}

/** How many a page of a list holds unless asked for more. */
const GEMINI_PAGE = 50;
const ANTHROPIC_PAGE = 20;

function modelList({ url }: SeenRequest, { models }: World): Response {
  const { hostname, searchParams } = url;
  const asked = (name: string, usual: number) => Number(searchParams.get(name) ?? usual);
  if (hostname.endsWith('googleapis.com')) {
    // The page token is a plain offset. With 120 models and the usual 50 a page, the tokens are 50
    // and 100, and the third page has none.
    const from = asked('pageToken', 0);
    const end = from + asked('pageSize', GEMINI_PAGE);
    return Response.json({
      models: models.slice(from, end).map((id) => ({ name: `models/${id}` })),
      ...(end < models.length && { nextPageToken: String(end) }),
    });
  }
  // A missing or unknown `after_id` gives -1 + 1 = 0, the start of the list.
  const from = models.indexOf(searchParams.get('after_id') ?? '') + 1;
  // Hosts other than Anthropic's get all the rest at once, so `has_more` is false for them.
  const end = hostname.includes('anthropic') ? from + asked('limit', ANTHROPIC_PAGE) : models.length;
  const page = models.slice(from, end);
  return Response.json({
    data: page.map((id) => ({ id, type: 'chat', endpoints: ['/v1/chat/completions'] })),
    has_more: end < models.length,
    last_id: page.at(-1) ?? null,
  });
}

const ANY_HOST = /./;

/**
 * The open entry for OpenRouter and Tinfoil stands before the general one, whose patterns fit
 * those hosts as well, so a search from the top meets it first.
 */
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
  ...cortiRoutes,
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
