/*
 * Runs the reasoning service against simulated providers and checks what it sends, answers, shows
 * and refuses. Each test starts its own bed with startReasoning: requests holds what was sent,
 * questions what the servers understood of it. Scripts are used up one per request, and after them
 * the simulated model answers again, with ANSWER unless model.reply says otherwise. The shared
 * targets run the same promises against many providers; the later groups cover what is special to
 * one of them.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { OWN_SERVER, stalledStream, startReasoning } from '../../../tests/reasoningTestBed.ts';
import { eventStream, jsonOf, refusal } from '../../../tests/servers/providers/routes.ts';
import { deferred } from '../../shared/async/deferred.ts';
import type { ReasoningConfig } from '../../shared/bridge/reasoningRecords.ts';
import {
  EMPTY_OUTPUT_MESSAGE_KEY,
  TRUNCATED_OUTPUT_MESSAGE_KEY,
} from '../../shared/reasoning/replyErrors.ts';

/**
 * Holds characters of two and four bytes in UTF-8, so text broken by a wrong decoding of the
 * stream would not compare equal.
 */
const ANSWER = 'Grüße from the model 😀';
/**
 * The maker's cloud needs this even in the shared tests, because it refuses a plain dictation.
 */
const FOR_A_NOTE = { inferenceScope: 'noteFormatting', orvane: { note: 'n-1', purpose: 'summary' } } as const;
const PICTURE = { mediaType: 'image/jpeg', data: 'cGljdHVyZQ==' } as const;

/**
 * The configuration chooses the way to the model. The server on the network is named by its full
 * chat address and has no model name, so the shared tests also cover an empty one.
 */
const TARGETS: Array<[name: string, model: string, config: ReasoningConfig]> = [
  ['OpenAI', 'gpt-5.5', { provider: 'openai' }],
  ['a reasoning model of OpenAI', 'gpt-5.6-luna', { provider: 'openai' }],
  ['Anthropic', 'claude-sonnet-5', { provider: 'anthropic' }],
  ['Gemini', 'gemini-3.1-pro-preview', { provider: 'gemini' }],
  ['Groq', 'openai/gpt-oss-120b', { provider: 'groq' }],
  ['OpenRouter', 'qwen/qwen3-32b', { provider: 'openrouter' }],
  ['Corti', 'corti-s1', { provider: 'corti' }],
  ['Tinfoil', 'glm-5-3', { provider: 'tinfoil' }],
  ['a custom endpoint', 'any', { provider: 'custom', baseUrl: OWN_SERVER }],
  ['a server on the network', '', { lanUrl: `${OWN_SERVER}/v1/chat/completions` }],
  ["the maker's cloud", 'orvane-cloud', { provider: 'orvane', ...FOR_A_NOTE }],
];

const paths = ({ requests }: ReturnType<typeof startReasoning>) => requests.map(({ url }) => url.pathname);
const bodies = ({ requests }: ReturnType<typeof startReasoning>) => requests.map(jsonOf);
/**
 * Stands for a server that does not answer, so that only a deadline or a cancellation can end the
 * request.
 */
const never = () => new Promise<never>(() => undefined);

// Fake timers left on by one test would stop the clock for the next.
afterEach(() => void vi.useRealTimers());

describe.each(TARGETS)('%s', (_name, name, target) => {
  // With these flags an empty or cut answer must fail instead of passing as a clean-up.
  const cleanup = { ...target, disableThinking: true, requireCompleteOutput: true };

  it('cleans up a dictation, with the dictionary and the name in its prompt', async () => {
    const { models, questions } = startReasoning({ customDictionary: ['Kubernetes'] });
    // In a replacement string '$&' means the matched text. The name must reach the prompt
    // literally, so filling it in by a plain string replacement would fail here.
    expect(await models.processText('um hello', name, '$& Nova', cleanup)).toBe(ANSWER);
    // The array must match in length too, so this also proves that the model was asked once. The
    // dictionary has to end the system prompt, and the dictation has to stand between its tags.
    expect(questions).toMatchObject([
      {
        system: expect.stringMatching(/"\$& Nova".*Kubernetes$/s),
        user: '<transcript>\num hello\n</transcript>\n\nOutput only the cleaned transcript.',
      },
    ]);
  });

  it('streams the answer to a prompt piece by piece', async () => {
    const { models, questions } = startReasoning();
    const pieces: string[] = [];
    const config = { ...target, systemPrompt: 'Summarise.' };
    expect(
      await models.streamText('notes', name, null, config, { onChunk: (piece) => pieces.push(piece) }),
    ).toBe(ANSWER);
    // Joined pieces alone would also fit an answer shown at once; the count proves that it came
    // bit by bit.
    expect(pieces.length).toBeGreaterThan(3);
    expect(pieces.join('')).toBe(ANSWER);
    expect(questions).toMatchObject([{ system: 'Summarise.', user: 'notes' }]);
  });

  it('takes no half of an answer for the whole when its model dies', async () => {
    const { models, model } = startReasoning();
    // The stream ends without a finish reason, which is how piecesOf tells a lost model from a
    // finished answer.
    model.reply = () => ({ text: 'The first ha', breaksOff: true });
    const streaming = models.streamText('hello', name, null, target, { onChunk: () => undefined });
    await expect(streaming).rejects.toMatchObject({ messageKey: 'reasoning.errors.brokenOff' });
  });

  it.each([
    [{ text: 'The first ha', cutOff: true }, TRUNCATED_OUTPUT_MESSAGE_KEY],
    [{ text: ' ' }, EMPTY_OUTPUT_MESSAGE_KEY],
  ])('refuses the answer %o', async (reply, messageKey) => {
    // The same bed serves both ways, since a whole reply and a stream are read by different code
    // but must fail with the same message.
    const { models, model } = startReasoning();
    model.reply = () => reply;
    await expect(models.processText('hello', name, null, cleanup)).rejects.toMatchObject({ messageKey });
    const streaming = models.streamText('hello', name, null, cleanup, { onChunk: () => undefined });
    await expect(streaming).rejects.toMatchObject({ messageKey });
  });
});

// Anthropic and Gemini are left out because their readers tell thinking from text by the type of a
// part, not by tags in the text.
it.each(TARGETS.filter(([name]) => !['Anthropic', 'Gemini'].includes(name)))(
  'never shows what %s thinks aloud',
  async (_name, name, target) => {
    const { models, model } = startReasoning();
    // The inner tag is nested and in capitals. A filter that stopped at the first closing tag
    // would let '?</think>Yes.' through.
    model.reply = () => ({ text: '<think>Is it <THINK>so</think>?</think>Yes.' });
    let shown = '';
    const streamed = await models.streamText('a', name, null, target, {
      onChunk: (piece) => (shown += piece),
    });
    // What was shown is compared as well as what was returned, because a piece once handed to
    // onChunk cannot be taken back.
    expect([await models.processText('a', name, null, target), streamed, shown]).toEqual([
      'Yes.',
      'Yes.',
      'Yes.',
    ]);
  },
);

it.each([
  ['openai', 'gpt-5.5'],
  ['openrouter', 'openai/gpt-5.5'],
  ['anthropic', 'claude-haiku-4-5'],
  ['gemini', 'gemini-2.5-flash'],
  ['gemini', 'gemma-4-31b-it'],
])('sends a picture to %s %s', async (provider, name) => {
  // The open model gets its system prompt inside the user's text, the others apart from it.
  // Joining both before matching lets one pattern serve, whether a space or a blank line stands
  // between them.
  const { models, questions } = startReasoning();
  await models.processText('what is this', name, null, {
    provider,
    systemPrompt: 'Look.',
    screenContext: PICTURE,
  });
  expect(questions[0]?.picture).toBe(PICTURE.data);
  expect(`${questions[0]?.system} ${questions[0]?.user}`).toMatch(/Look\.\s+what is this/);
});

const NO_TEMPLATE = { chat_template_kwargs: { enable_thinking: false } };
const custom = (baseUrl: string) => ({ provider: 'custom', baseUrl });

// The expected parameters show the rules: a clean-up runs at temperature 0, a prompt of the
// caller's own at 0.3. A limit of 50 becomes 25_000 for the reasoning model, which gets no
// temperature at all. The switch that turns thinking off differs from server to server.
it.each<[string, ReasoningConfig, object]>([
  ['gpt-5.6-luna', { provider: 'openai', maxTokens: 50 }, { store: false, max_output_tokens: 25_000 }],
  ['openai/gpt-oss-20b', { provider: 'groq' }, { max_tokens: 4096, temperature: 0, reasoning_effort: 'low' }],
  ['any', { provider: 'groq', systemPrompt: 'x' }, { max_tokens: 4096, temperature: 0.3 }],
  ['a/b', { provider: 'openrouter' }, { max_tokens: 4096, temperature: 0, reasoning: { effort: 'none' } }],
  [
    'chat',
    custom('https://api.deepseek.com'),
    { max_tokens: 4096, temperature: 0, thinking: { type: 'disabled' } },
  ],
  ['magistral-small', custom('https://api.mistral.ai/v1'), { max_tokens: 4096, temperature: 0 }],
  [
    'qwen3',
    { lanUrl: OWN_SERVER },
    { max_tokens: 4096, temperature: 0, reasoning: { effort: 'none' }, ...NO_TEMPLATE },
  ],
])('words its request for %s with %o', async (name, config, parameters) => {
  const bed = startReasoning();
  // The chat format serves for OpenAI's Responses interface as well, because parseOpenAiReply
  // reads either.
  bed.scripts.push(() => Response.json({ choices: [{ message: { content: 'Done.' } }] }));
  await bed.models.processText('hello', name, null, { ...config, disableThinking: true });
  // Messages and input are taken out and the rest is compared in full, so a parameter too many
  // fails as surely as a missing one.
  expect(bodies(bed).map(({ messages, input, ...rest }) => rest)).toEqual([{ model: name, ...parameters }]);
});

it('leaves a long dictation the room to come back', async () => {
  const bed = startReasoning();
  // Sixteen characters a thousand times make 16 000. A clean-up gives back about as much as was
  // spoken, so its limit grows to 10_668, while a summary of the same text keeps 4096.
  const spoken = 'Слово за слово. '.repeat(1000);
  await bed.models.processText(spoken, 'openai/gpt-oss-20b', null, { provider: 'groq' });
  await bed.models.processText(spoken, 'any', null, { provider: 'groq', systemPrompt: 'Summarise.' });
  expect(bodies(bed).map(({ max_tokens }) => max_tokens)).toEqual([10_668, 4096]);
});

it('asks again without the parameters that a server refuses', async () => {
  const bed = startReasoning();
  // The first refusal costs the request its reasoning fields, the second its temperature. The
  // third attempt meets no script and gets the usual answer.
  bed.scripts.push(
    () => refusal(422, 'Unknown field'),
    () => refusal(400, 'temperature is fixed'),
  );
  await bed.models.processText('hello', 'any', null, { lanUrl: OWN_SERVER, disableThinking: true });
  expect(bodies(bed).map((body) => ['reasoning' in body, 'temperature' in body])).toEqual([
    [true, true],
    [false, true],
    [false, false],
  ]);
});

describe('a custom endpoint', () => {
  it('is asked through chat completions once it has shown that it knows nothing else', async () => {
    const bed = startReasoning();
    await bed.models.processText('one', 'any', null, custom(OWN_SERVER));
    await bed.models.processText('two', 'any', null, custom(OWN_SERVER));
    // The first request tries /responses, is turned away and falls back. The second goes straight
    // to chat completions, because the lesson outlives the request that learned it.
    expect(paths(bed)).toEqual(['/v1/responses', '/v1/chat/completions', '/v1/chat/completions']);
  });

  it('is never asked for responses when it is a llama.cpp server', async () => {
    const bed = startReasoning();
    // This makes the bed's server pass for llama.cpp, so that not even the first request tries
    // /responses.
    bed.world.models = ['llamacpp'];
    await bed.models.processText('one', 'any', null, custom(OWN_SERVER));
    expect(paths(bed)).toEqual(['/v1/chat/completions']);
  });

  // The three cases are no address at all, unencrypted HTTP to a public name, and the address of a
  // provider that has its own entry. The tests below show that plain HTTP on the loopback address
  // is accepted.
  it.each(['', 'http://models.example.org', 'https://api.groq.com/openai/v1'])(
    'is refused at "%s"',
    async (address) => {
      const { models, requests } = startReasoning();
      const asking = models.processText('secret', 'any', null, custom(address));
      await expect(asking).rejects.toMatchObject({ code: 'CUSTOM_ENDPOINT_INVALID' });
      // The refusal must come before the text leaves the computer, not as an answer from the
      // server.
      expect(requests).toEqual([]);
    },
  );

  it("gets the clean-up's key only at the clean-up's address", async () => {
    const bed = startReasoning({
      cleanupMode: 'providers',
      cleanupProvider: 'custom',
      cleanupCloudBaseUrl: OWN_SERVER,
    });
    // The setting holds a reference to the saved key. The key itself appears only in the header
    // that is sent.
    bed.settings.show({ cleanupCustomApiKey: 'orvane-saved-key:cleanup-custom' });
    bed.world.models = ['llamacpp'];
    await bed.models.processText('one', 'any');
    await bed.models.processText('two', 'any', null, custom('http://127.0.0.1:9'));
    await bed.models.processText('three', 'any', null, { lanUrl: 'http://127.0.0.1:9' });
    const keys = bed.requests.map(({ headers }) => headers.get('authorization'));
    // The key goes with the first request alone. The other two name another address, once as a
    // custom endpoint and once as a server on the network, and must not carry it there.
    expect(keys).toEqual(['Bearer key-of-cleanup-custom', null, null]);
  });
});

describe('a failing request', () => {
  const GROQ = { provider: 'groq' };
  const busy = (seconds: number) => () =>
    new Response('Slow down', { status: 429, headers: { 'retry-after': `${seconds}` } });

  // Four means the first attempt and three repeats. A server that asks for 30 seconds is still
  // waited for; at 31 the request fails at once.
  it.each([
    ['a lost connection', () => Promise.reject(new TypeError('fetch failed')), 4],
    ['a broken server', () => refusal(503, 'Overloaded'), 4],
    ['a short rate limit', busy(30), 4],
    ['a long rate limit', busy(31), 1],
    ['a wrong key', () => refusal(401, 'Wrong key'), 1],
    ['a page in place of an answer', () => new Response('<html>Sign in'), 1],
  ])('is tried again after %s as often as that can help', async (_name, script, attempts) => {
    const { models, scripts, requests } = startReasoning();
    // Where four attempts are expected, a fifth would find no script, get the usual answer and
    // break the expected rejection.
    scripts.push(script, script, script, script);
    await expect(models.processText('hello', 'openai/gpt-oss-20b', null, GROQ)).rejects.toThrow();
    expect(requests).toHaveLength(attempts);
  });

  it('is sent once to an account that is empty, which is said in the language of the user', async () => {
    const { models, scripts, requests } = startReasoning();
    // Status 429 alone would be a reason to try again; the code in the body makes it final. One
    // request also means that the second interface was not tried with the same empty account.
    const empty = { error: { message: 'Check your plan and billing details.', code: 'insufficient_quota' } };
    scripts.push(() => Response.json(empty, { status: 429 }));
    await expect(models.processText('hello', 'gpt-5.5', null, { provider: 'openai' })).rejects.toMatchObject({
      messageKey: 'hooks.audioRecording.errorDescriptions.providerOutOfCredit',
    });
    expect(requests).toHaveLength(1);
  });

  it('is repeated when a passing fault of responses is followed by a refusal of chat completions', async () => {
    const bed = startReasoning();
    // Of the two failures the passing one must be reported, though it came first. Only then does
    // the retry start, and it begins at /responses again.
    bed.scripts.push(
      () => refusal(500, 'Oops'),
      () => refusal(400, 'Not a chat model'),
    );
    expect(await bed.models.processText('hello', 'gpt-5.5', null, { provider: 'openai' })).toBe(ANSWER);
    expect(paths(bed)).toEqual(['/v1/responses', '/v1/chat/completions', '/v1/responses']);
  });

  it.each(['openai', 'groq', 'anthropic', 'gemini'])(
    'to %s ends at its deadline, and for good',
    async (provider) => {
      vi.useFakeTimers();
      const { models, scripts, requests } = startReasoning();
      scripts.push(never);
      // The failure is caught at once and turned into a value, since it occurs while the clock is
      // being moved, before the test awaits it.
      const failure = models.processText('hello', 'any', null, { provider }).catch((error) => error);
      // The clock may move only once the request is out, because settling key and address comes
      // before sending.
      await vi.waitFor(() => expect(requests).toHaveLength(1));
      // Twice the deadline of 30 seconds leaves time for a second attempt to show itself in the
      // requests.
      await vi.advanceTimersByTimeAsync(60_000);
      expect(await failure).toMatchObject({
        code: 'LLM_REQUEST_TIMEOUT',
        message: 'Request timed out after 30s',
      });
      expect(requests).toHaveLength(1);
    },
  );

  it('tells a cancellation from a timeout, and spares what comes after it', async () => {
    const { models, scripts, requests } = startReasoning();
    scripts.push(never);
    const cancelled = models.processText('hello', 'gpt-5.5', null, { provider: 'openai' });
    await vi.waitFor(() => expect(requests).toHaveLength(1));
    models.cancelAllRequests();
    await expect(cancelled).rejects.toMatchObject({ message: 'Request cancelled', status: 499 });
    // The cancellation must end what is running and leave nothing behind that would stop the next
    // request.
    expect(await models.processText('hello', 'openai/gpt-oss-20b', null, GROQ)).toBe(ANSWER);
    expect(requests).toHaveLength(2);
  });

  it('ends a stream at an error event or at its signal, without a second attempt', async () => {
    const { models, scripts, requests } = startReasoning();
    const stop = new AbortController();
    // A piece has already been shown when the error comes. A second attempt would show the
    // beginning twice, so the error has to reach the caller.
    scripts.push(() =>
      eventStream([{ choices: [{ delta: { content: 'Ha' } }] }, { error: { message: 'Gone' } }]),
    );
    await expect(models.streamText('a', 'any', null, GROQ, { onChunk: () => undefined })).rejects.toThrow(
      'Gone',
    );
    // This stream gives one piece and then hangs. The caller aborts from inside onChunk, so the
    // test ends only if the signal reaches a read that is waiting.
    scripts.push(stalledStream('Ha'));
    const stopped = models.streamText('a', 'any', null, GROQ, {
      onChunk: () => stop.abort(),
      signal: stop.signal,
    });
    await expect(stopped).rejects.toMatchObject({ name: 'AbortError' });
    // One request for each of the two streams.
    expect(requests).toHaveLength(2);
  });

  it('sends nothing without a key', async () => {
    // No key is reported as saved, so resolving the access fails before a request is built.
    const { models, requests } = startReasoning({}, { getSecretKeyStatus: () => ({}) as never });
    await expect(models.processText('hello', 'any', null, { provider: 'gemini' })).rejects.toMatchObject({
      message: 'Google Gemini API key not configured',
      code: 'API_KEY_MISSING',
    });
    expect(requests).toEqual([]);
  });
});

it('shows an answer that was not streamed as one piece', async () => {
  const { models, scripts } = startReasoning();
  const onChunk = vi.fn();
  scripts.push(() => Response.json({ choices: [{ message: { content: ' All at once ' } }] }));
  await models.streamText('a', '', null, { lanUrl: OWN_SERVER }, { onChunk });
  // A single call with trimmed text, although a stream was asked for and the server sent plain
  // JSON.
  expect(onChunk.mock.calls).toEqual([['All at once']]);
});

describe("the maker's cloud", () => {
  const config = { provider: 'orvane', ...FOR_A_NOTE };

  it('is told the note and the purpose, and no key', async () => {
    const { models, requests } = startReasoning();
    await models.processText('notes', 'other', null, config);
    const sent = requests.map(({ url, headers }) => [
      url.pathname,
      ...['x-orvane-note', 'x-orvane-purpose', 'authorization'].map((name) => headers.get(name)),
    ]);
    // The note and its purpose travel as headers. The null at the end stands for the absent
    // authorization header.
    expect(sent).toEqual([['/v1/ai/chat/completions', 'n-1', 'summary', null]]);
  });

  it('cleans up no dictation, and asks a user who is not signed in to do so', async () => {
    const { models, account, requests, scripts } = startReasoning();
    await expect(models.processText('hello', 'any', null, { provider: 'orvane' })).rejects.toThrow(
      'only writes summaries',
    );
    scripts.push(() => refusal(401, 'Revoked'));
    await expect(models.processText('a', 'any', null, config)).rejects.toMatchObject({
      orvaneAction: 'signIn',
    });
    account.signedIn = false;
    await expect(models.processText('a', 'any', null, config)).rejects.toMatchObject({
      code: 'ORVANE_SIGNED_OUT',
    });
    // Of the three attempts only the second is sent. The dictation is refused beforehand, and so
    // is the work of a user who is signed out; the 401 comes from the server.
    expect(requests).toHaveLength(1);
  });
});

it('lets a slow server write its answer to a chat for as long as something comes', async () => {
  // Only the two functions that the silence timer uses are replaced.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { models, scripts } = startReasoning();
  let answer: ReadableStreamDefaultController | undefined;
  const body = new ReadableStream({
    start(controller) {
      answer = controller;
    },
  });
  scripts.push((_request, signal) => {
    // Does for the simulated body what a real fetch does: an abort makes the waiting read fail
    // with the signal's reason.
    signal?.addEventListener('abort', () => answer?.error(signal.reason));
    return new Response(body);
  });
  const turns = [{ role: 'user' as const, content: 'Hi' }];
  const config = { lanUrl: OWN_SERVER, systemPrompt: 'Help.' };
  const chat = models.streamChat(
    { provider: 'lan', model: 'any', turns, config },
    new AbortController().signal,
  );
  // Three rounds of 40 seconds make 120 in all, twice the span that ends the silence below. They
  // pass only if each piece starts the timer afresh.
  for (const content of ['One', 'Two', 'Three']) {
    // The next event is asked for before the clock moves, so that the service is already reading
    // when time passes.
    const event = chat.next();
    await vi.advanceTimersByTimeAsync(40_000);
    answer?.enqueue(
      new TextEncoder().encode(`data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`),
    );
    expect((await event).value).toEqual({ type: 'content', text: content });
  }
  // The expectation is attached before the time passes, or the rejection would briefly have no
  // handler.
  const silence = expect(chat.next()).rejects.toThrow('Streaming request timed out');
  await vi.advanceTimersByTimeAsync(60_000);
  await silence;
});

describe('a model on this computer', () => {
  it('cleans up whatever provider is left in the settings, and explains why it cannot', async () => {
    const details = { modelName: 'Qwen', neededTokens: 900.6, maxContextTokens: 512 };
    // The local mode must win over the provider left beside it. The empty list of requests below
    // proves that the private text went to no server, not even after the failure.
    const { models, requests } = startReasoning(
      { cleanupMode: 'local', cleanupProvider: 'openai' },
      { processLocalReasoningStream: () => ({ success: false, code: 'CONTEXT_TOO_LARGE', details }) },
    );
    await expect(models.processText('private', 'qwen3-4b-q4_k_m')).rejects.toMatchObject({
      messageKey: 'models.errors.contextTooLarge',
      messageParams: { model: 'Qwen', needed: 901, max: 512 },
    });
    expect(requests).toEqual([]);
  });

  it('is waited for by work on a note while it is busy, and not by a dictation', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    const busy = { success: false, code: 'LOCAL_MODEL_BUSY', error: 'Already processing a request' };
    // The dictation takes the first busy answer and fails at once. The work on a note takes the
    // other two, waiting a second after each, and gets its text after 2000 milliseconds.
    const answers = [busy, busy, busy, { success: true, text: 'Chapters' }];
    const { models } = startReasoning(
      { cleanupMode: 'local' },
      { processLocalReasoningStream: () => answers.shift() ?? busy },
    );
    await expect(models.processText('a', 'any')).rejects.toMatchObject({ messageKey: 'models.errors.busy' });
    const chapters = models.processText('a', 'any', null, { inferenceScope: 'noteFormatting' });
    await vi.advanceTimersByTimeAsync(2000);
    expect(await chapters).toBe('Chapters');
  });

  it('is stopped when the dictation is cancelled, so that the next one finds it free', async () => {
    const stopped = deferred<{ success: boolean; aborted: boolean }>();
    const { models } = startReasoning(
      { cleanupMode: 'local' },
      {
        processLocalReasoningStream() {
          // The cancellation is put off until this call has returned its promise, so it meets a
          // request that is under way.
          queueMicrotask(() => models.cancelAllRequests());
          return stopped.promise;
        },
        // Nothing but this settles the promise. If the cancellation were not passed on to the
        // bridge, the test would hang.
        abortLocalReasoningStream: () => stopped.resolve({ success: false, aborted: true }),
      },
    );
    await expect(models.processText('a', 'any')).rejects.toMatchObject({ status: 499 });
  });

  it('shows the pieces of its own request only, and is told to stop', async () => {
    // A placeholder until the request starts and puts the real resolver in its place.
    let end = (_result: { success: boolean; aborted: boolean }): void => undefined;
    const { models, service } = startReasoning(
      {},
      {
        processLocalReasoningStream(requestId) {
          const result = new Promise<{ success: boolean }>((resolve) => (end = resolve));
          // Both pieces come over the same channel. The first is dropped for its foreign id, the
          // second loses its thinking, and 'Mine' is left.
          service.push('onLocalReasoningStreamChunk', { requestId: 'other', text: 'Not mine' });
          service.push('onLocalReasoningStreamChunk', { requestId, text: '<think>hm</think>Mine' });
          return result;
        },
        abortLocalReasoningStream: () => end({ success: false, aborted: true }),
      },
    );
    const stop = new AbortController();
    // Stopping at the first piece closes the circle: the signal makes the service call the
    // bridge's abort, which ends the request as aborted.
    const onChunk = vi.fn(() => stop.abort());
    const streaming = models.streamText(
      'a',
      'any',
      null,
      { provider: 'qwen' },
      { onChunk, signal: stop.signal },
    );
    await expect(streaming).rejects.toMatchObject({ name: 'AbortError' });
    expect(onChunk.mock.calls).toEqual([['Mine']]);
  });
});

it('tells the user in one sentence that an answer to a chat could not be read', async () => {
  const { models, scripts } = startReasoning();
  // The stream announces a function call and then ends, without any text or closing event.
  scripts.push(() => eventStream([{ type: 'response.output_item.added', item: { type: 'function_call' } }]));
  const chat = models.streamChat(
    {
      provider: 'openai',
      model: 'gpt-5.5',
      turns: [{ role: 'user', content: 'Hi' }],
      config: { systemPrompt: '' },
    },
    new AbortController().signal,
  );
  // A generator runs nothing until it is first asked, so the request and its failure both belong
  // to this call.
  await expect(chat.next()).rejects.toMatchObject({ messageKey: 'reasoning.errors.unreadable' });
});
