// A window's language models with the providers' stand-ins behind them, without a network in between.
import { expect, onTestFinished } from 'vitest';
import { relayToAnthropic } from '../src/service/reasoning/anthropicRelay.ts';
import { SAVED_KEY_PREFIX, SECRET_SLOTS } from '../src/shared/config/secretSlots.ts';
import { silentLogger } from '../src/shared/logger.ts';
import type { CloudAccount } from '../src/shared/reasoning/orvaneCloud.ts';
import { bridge } from '../src/window/bridge/index.ts';
import { ReasoningService } from '../src/window/reasoning/reasoningService.ts';
import { i18n } from '../src/window/settings/index.ts';
import type { StoredSettings } from '../src/window/settings/table/index.ts';
import { openSettings } from '../src/window/settings/testing/testSettings.ts';
import { isAuthorized, KEYS, wrongKey } from './servers/providers/accounts.ts';
import { chatRoutes, usualReply } from './servers/providers/chat.ts';
import {
  isAt,
  type ModelQuestion,
  refusal,
  type SeenRequest,
  type World,
} from './servers/providers/routes.ts';

export const OWN_SERVER = 'http://127.0.0.1:8080';

type Answers = NonNullable<Parameters<typeof openSettings>[1]>;
type Script = (request: SeenRequest, signal?: AbortSignal | null) => Response | Promise<Response>;

/**
 * A slot without an entry in `KEYS` gets a made-up key, so any placeholder turns into something:
 * slot `x` gives `key-of-x`.
 */
const keyOf = (slot: string) => KEYS[slot as keyof typeof KEYS] ?? `key-of-${slot}`;

/** As the service does it. */
const withKeys = (headers: HeadersInit | undefined) =>
  new Headers(
    [...new Headers(headers)].map(([name, value]): [string, string] => [
      name,
      value.replace(new RegExp(`${SAVED_KEY_PREFIX}(.*)`), (_placeholder, slot) => keyOf(slot)),
    ]),
  );

/** Every listed provider has its key. */
export function startReasoning(stored: Partial<StoredSettings> = {}, answers: Answers = {}) {
  // Holds what got as far as a model's reply. A POST that a script answered or that was refused
  // for its key shows up in `requests` alone.
  const questions: ModelQuestion[] = [];
  const requests: SeenRequest[] = [];
  /** Each answers one POST in place of its provider. */
  const scripts: Script[] = [];
  // `reply` below looks this up at each question, so a test may replace `model.reply` after the
  // start and its questions are still recorded.
  const model: Pick<World, 'reply'> = { reply: usualReply };
  const reply: World['reply'] = (question) => {
    questions.push(question);
    return model.reply(question);
  };
  const world: World = { heard: '', models: [], complaints: [], reply };
  // Checked once the test is over, so a complaint fails it even if the code under test swallowed
  // the refusal. It ties this function to a running test.
  onTestFinished(() => expect(world.complaints).toEqual([]));

  // Takes the place of `fetch` both for the window's service and for the Anthropic relay, so the
  // requests of both end in the same lists.
  async function send(
    address: RequestInfo | URL,
    { method = 'GET', headers, body, signal }: RequestInit = {},
  ) {
    // A call that is already aborted rejects here, before it is recorded or uses up a script.
    signal?.throwIfAborted();
    const request = {
      method,
      url: new URL(String(address)),
      headers: withKeys(headers),
      body: Buffer.from(String(body)),
    };
    // Whatever is not a POST counts as a question for the model list. It needs no key and is not
    // recorded; `models: ['a']` gives `{ data: [{ owned_by: 'a' }] }`.
    if (method !== 'POST') return Response.json({ data: world.models.map((owned_by) => ({ owned_by })) });
    requests.push(request);
    // Taken in order, one for each POST, and ahead of the key check, so a script answers whatever
    // key was sent. Once the list is empty, the provider's route answers again.
    const script = scripts.shift();
    if (script) return script(request, signal);
    if (!isAuthorized(request)) return wrongKey(request);
    return (
      chatRoutes.find((route) => isAt(route, request.url))?.answer(request, world) ??
      refusal(404, 'Not found')
    );
  }

  // Settings are stored as text. Strings go in as they are, since JSON would put quotes around
  // them; `true` becomes `'true'`.
  const entries = Object.entries(stored).map(([key, value]) => [
    key,
    typeof value === 'string' ? value : JSON.stringify(value),
  ]);
  const providers = { keys: { read: async (slot: string) => keyOf(slot) }, fetch: send };
  const { settings, service } = openSettings(Object.fromEntries(entries), {
    // Only slots in `KEYS` are reported as filled, though `keyOf` would make up a key for the
    // others too.
    getSecretKeyStatus: () =>
      Object.fromEntries(SECRET_SLOTS.map(({ base }) => [base, base in KEYS])) as never,
    // Runs the service's relay in this process with `send` as its network. `answers` is spread
    // after it and can therefore replace it.
    processAnthropicReasoning: (text, name, _agentName, config) =>
      relayToAnthropic({ text, model: name, config }, { providers, logger: silentLogger }),
    ...answers,
  });
  // Each call of `getAccountState` gives this same object, which is also returned, so a test can
  // change the account while the service runs.
  const account: CloudAccount = { available: true, apiBaseUrl: `${OWN_SERVER}/`, signedIn: true };
  const needs = {
    bridge,
    getSettings: () => settings.state,
    getAccountState: async () => account,
    translate: i18n.t,
    logger: silentLogger,
  };
  const models = new ReasoningService({
    ...needs,
    fetch: send,
    registerProxiedOrigin: () => undefined,
    flushKeys: async () => undefined,
    refreshTinfoilModels: () => undefined,
    storage: localStorage,
    log: () => undefined,
    retryDelayMs: 1,
  });
  return { ...needs, models, settings, service, account, world, model, questions, requests, scripts };
}

/** A stream of chat completions that gives these pieces and then stays silent until it is aborted. */
export const stalledStream =
  (...pieces: string[]): Script =>
  (_request, signal) => {
    // Each piece becomes one event, closed by its empty line: `'a', 'b'` gives two `data:` events,
    // which go out together as one chunk.
    const events = pieces.map(
      (content) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`,
    );
    // Nothing closes this stream. Only an abort ends it, as an error with the signal's reason, so
    // a reader that is waiting for more gets a rejection and no regular end.
    const body = new ReadableStream({
      start(stream) {
        stream.enqueue(new TextEncoder().encode(events.join('')));
        signal?.addEventListener('abort', () => stream.error(signal.reason));
      },
    });
    return new Response(body, { headers: { 'content-type': 'text/event-stream' } });
  };
