/*
 * Sends a recording to Gemini, Tinfoil or Corti, which each want a request of their own shape, and
 * brings back the text. A caller checks the provider with hasOwnRequest, picks the function from
 * OWN_REQUESTS and can build its hints from a route with hintsOf. Each function reads its
 * credentials before it sends anything, and turns a refusal into an error with details by which
 * callers tell the causes apart. Gemini and Tinfoil answer in one exchange, whereas Corti needs an
 * interaction to be created, filled, transcribed, perhaps polled, and deleted.
 */
import { randomUUID } from 'node:crypto';
import { delay } from '../../../../shared/async/delay.ts';
import { codedError } from '../../../../shared/codedError.ts';
import { API_ENDPOINTS } from '../../../../shared/config/apiEndpoints.ts';
import type { Logger } from '../../../../shared/logger.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { detailsOfStatus } from '../../../../shared/speech/failedStatus.ts';
import {
  type CloudRoute,
  getBatchTranscriptionModel,
  resolveByokModel,
} from '../../../../shared/speech/transcriptionRoute.ts';
import { blobOf, type ProviderRequest } from '../../../core/network/proxyFetch.ts';
import { checkedCortiTarget } from '../../../providers/cortiTokens.ts';
import type { Providers } from '../../../providers/createProviders.ts';
import { base64Of, spokenLanguage } from '../requestParts.ts';
import { type Audio, buildMultipartBody } from './multipartBody.ts';

export interface BatchNeeds {
  providers: Pick<Providers, 'keys' | 'corti' | 'tinfoil' | 'fetch'>;
  logger: Logger;
}

/** Each provider reads what it knows of these. */
export interface Hints {
  /**
   * Read for Gemini alone; Tinfoil takes the configured batch model, and Corti is told none.
   */
  model?: string | null | undefined;
  /**
   * Goes through spokenLanguage first. Without a result, Gemini and Tinfoil are told no language,
   * while Corti is told "en".
   */
  language?: string | undefined;
  prompt?: string | undefined;
  keyterms?: readonly string[] | undefined;
  /**
   * This and the tenant matter to Corti alone, where they decide the host and a header.
   */
  environment?: string | undefined;
  tenant?: string | undefined;
  signal?: AbortSignal | undefined;
}

export interface Transcript {
  text: string;
  model?: string;
}

/**
 * A type that is not listed here, such as audio/webm, is sent unchanged.
 */
const GEMINI_MIME_TYPES = new Map([
  ['audio/mpeg', 'audio/mp3'],
  ['audio/mp4', 'audio/aac'],
]);

/**
 * With the patience below, this makes at most about 900 looks at one recording.
 */
const CORTI_POLL_MS = 2000;
/** It takes recordings of up to an hour. */
const CORTI_PATIENCE_MS = 30 * 60_000;

/**
 * The trim removes the blank that an empty body would leave at the end. The body also goes into
 * the details, since one status can have several causes.
 */
export const apiError = (name: string, status: number, body: string): Error =>
  codedError(`${name} API Error: ${status} ${body}`.trim(), detailsOfStatus(status, body));

const invalidKey = (name: string) =>
  codedError(`Invalid ${name} API key. Check your key in Settings.`, { code: 'INVALID_KEY' });

async function storedKey(
  slot: 'gemini' | 'tinfoil',
  name: string,
  { providers }: BatchNeeds,
): Promise<string> {
  const key = await providers.keys.read(slot);
  if (key) return key;
  throw codedError(`${name} API key not configured. Add your key in Settings.`, { code: 'API_KEY_MISSING' });
}

/**
 * Object() turns null into an empty object, so an odd answer does not break the destructuring. A
 * missing status counts as completed; any other than "completed" throws, even when some text has
 * come along.
 */
function interactionText(interaction: unknown): string {
  const { status = 'completed', errors = [], output_text: whole, steps = [] } = Object(interaction);
  if (status !== 'completed') {
    // Takes the first error that has a message: of [{}, { message: 'Too noisy' }] it reports "Too
    // noisy". With none, the status itself is reported.
    const reason = (errors as Array<{ message?: string }>).find(({ message }) => message)?.message;
    throw new Error(
      reason
        ? `Gemini transcription failed: ${reason}`
        : `Gemini transcription did not complete (status: ${status})`,
    );
  }
  // A blank whole text does not count, and the text parts of the steps are joined instead. If
  // there are none either, the result is an empty string, not an error.
  if (typeof whole === 'string' && whole.trim()) return whole;
  return (steps as Array<{ content?: Array<{ type: string; text?: unknown }> }>)
    .flatMap(({ content = [] }) => content)
    .flatMap(({ type, text }) => (type === 'text' && typeof text === 'string' ? [text] : []))
    .join(' ');
}

async function transcribeWithGemini(audio: Audio, hints: Hints, needs: BatchNeeds): Promise<Transcript> {
  const key = await storedKey('gemini', 'Gemini', needs);
  // Its streaming model may be the chosen one, and takes no recording.
  const model = resolveByokModel('gemini', hints.model?.endsWith('-live') ? null : hints.model);
  const language = spokenLanguage(hints.language);
  const config = {
    ...(language && { language_codes: [language] }),
    ...(hints.keyterms?.length && { custom_vocabulary: hints.keyterms }),
  };
  const mimeType = GEMINI_MIME_TYPES.get(audio.contentType) ?? audio.contentType;
  const response = await needs.providers.fetch(`${API_ENDPOINTS.GEMINI}/interactions`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'x-goog-api-key': key },
    body: JSON.stringify({
      model,
      // The provider would keep the recording otherwise.
      store: false,
      input: [{ type: 'audio', data: base64Of(audio.bytes), mime_type: mimeType }],
      ...(Object.keys(config).length > 0 && { generation_config: { transcription_config: config } }),
    }),
    signal: hints.signal,
  });
  if (response.ok) return { text: interactionText(await response.json()), model };
  const { status } = response;
  const body = await response.text();
  // A refused key can also come under another status and be named only in the body. The body can
  // be read just once, so its text is kept for both this test and the error.
  const isRefusedKey = status === 401 || status === 403 || body.includes('API_KEY_INVALID');
  throw isRefusedKey ? invalidKey('Gemini') : apiError('Gemini', status, body);
}

async function transcribeWithTinfoil(audio: Audio, hints: Hints, needs: BatchNeeds): Promise<Transcript> {
  const key = await storedKey('tinfoil', 'Tinfoil', needs);
  const model = getBatchTranscriptionModel('tinfoil');
  if (!model) throw new Error('No batch transcription model configured for Tinfoil');
  // No content type is set, because the boundary that belongs in it is known only when the form is
  // written out.
  const response = await needs.providers.tinfoil.fetch('/v1/audio/transcriptions', {
    method: 'POST',
    headers: { authorization: `Bearer ${key}` },
    body: buildMultipartBody(audio, {
      model,
      language: spokenLanguage(hints.language),
      prompt: hints.prompt?.trim(),
    }),
    signal: hints.signal,
  });
  if (response.status === 401) throw invalidKey('Tinfoil');
  if (!response.ok) throw apiError('Tinfoil', response.status, await response.text());
  return { text: Object(await response.json()).text ?? '', model };
}

/**
 * Corti answers after 25 seconds with as much as it has heard by then. Waits for the rest of a longer recording, and
 * answers whether there was any to wait for.
 */
async function isStillProcessed(
  { status: first }: { status?: string },
  ask: () => Promise<{ status?: string }>,
): Promise<boolean> {
  // performance.now does not jump when the system's clock is set, so the patience stays 30
  // minutes.
  const deadline = performance.now() + CORTI_PATIENCE_MS;
  let status = first;
  while (status === 'processing' && performance.now() < deadline) {
    // Waits before asking, as the first status is already known. The pause does not see a
    // cancellation; the next ask does, through its signal.
    await delay(CORTI_POLL_MS);
    ({ status } = await ask());
  }
  if (status === 'failed' || status === 'processing')
    throw new Error(`Corti transcription did not complete (status: ${status})`);
  // Goes by the first status, not the last. If that was "completed", the caller already holds the
  // transcripts; if it was "processing", they must be fetched anew.
  return first === 'processing';
}

/** Corti keeps what it is given, so the interaction is deleted however the rest went. */
async function transcribeWithCorti(
  audio: Audio,
  hints: Hints,
  { providers, logger }: BatchNeeds,
): Promise<Transcript> {
  const credentials = await providers.keys.cortiCredentials();
  if (!credentials) throw new Error('Corti credentials not configured. Add them in Settings.');
  // The environment becomes part of the host name below, so both values come from the check and
  // not straight from the hints.
  const { environment, tenant } = checkedCortiTarget(hints);
  const headers = {
    authorization: `Bearer ${await providers.corti.mint(hints, credentials)}`,
    'tenant-name': tenant,
  };
  // Throws for every status that is not a success, so get and post need to parse only good
  // answers. The deletion uses it directly, since its answer is not parsed.
  const send = async (path: string, request: ProviderRequest) => {
    const response = await providers.fetch(
      `https://api.${environment}.corti.app/v2/interactions/${path}`,
      request,
    );
    if (!response.ok) throw apiError('Corti', response.status, await response.text());
    return response;
  };
  const get = async (path: string) =>
    Object(await (await send(path, { headers, signal: hints.signal })).json());
  // Bytes go out raw as the recording, and anything else as JSON.
  const post = async (path: string, content: Uint8Array | object) => {
    const isAudio = content instanceof Uint8Array;
    const type = isAudio ? 'application/octet-stream' : 'application/json';
    const body = isAudio ? blobOf(content) : JSON.stringify(content);
    const request = {
      method: 'POST',
      headers: { ...headers, 'content-type': type },
      body,
      signal: hints.signal,
    };
    return Object(await (await send(path, request)).json());
  };

  const encounter = { identifier: `orvane-${randomUUID()}`, status: 'completed', type: 'consultation' };
  // Stays outside the try: until the interaction exists there is nothing to delete. The id is
  // encoded so that it remains one segment of the paths built from it.
  const interactionId = encodeURIComponent((await post('', { encounter })).interactionId);
  try {
    const { recordingId } = await post(`${interactionId}/recordings/`, audio.bytes);
    const wish = { recordingId, primaryLanguage: spokenLanguage(hints.language) ?? 'en', isDictation: true };
    const begun = await post(`${interactionId}/transcripts/`, wish);
    const address = `${interactionId}/transcripts/${encodeURIComponent(begun.id)}`;
    const { transcripts } = (await isStillProcessed(begun, () => get(`${address}/status`)))
      ? await get(address)
      : begun;
    // Several transcripts are joined with blanks, and missing ones give an empty text.
    return { text: ((transcripts ?? []) as Transcript[]).map(({ text }) => text).join(' ') };
  } finally {
    // Not awaited, so the text or the original error reaches the caller without delay. A failure
    // is caught and logged here, as it would otherwise be an unhandled rejection. The request
    // carries no signal, so a cancelled transcription is still deleted.
    send(interactionId, { method: 'DELETE', headers }).catch((failure) =>
      logger.error('Failed to delete Corti interaction', { interactionId, error: messageOf(failure) }),
    );
  }
}

/** Providers that take a recording in a way of their own. */
export const OWN_REQUESTS = {
  gemini: transcribeWithGemini,
  tinfoil: transcribeWithTinfoil,
  corti: transcribeWithCorti,
};

/**
 * Looks at own keys only; with "in", a name like "toString" would pass as a provider.
 */
export const hasOwnRequest = (provider: string): provider is keyof typeof OWN_REQUESTS =>
  Object.hasOwn(OWN_REQUESTS, provider);

/** What a route says to a provider with a request of its own. */
export const hintsOf = (route: CloudRoute) => ({
  model: route.model,
  language: route.language,
  ...(route.transport === 'proxied' && { environment: route.cortiEnvironment, tenant: route.cortiTenant }),
});
