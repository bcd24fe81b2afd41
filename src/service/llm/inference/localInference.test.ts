import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import { isProcessAlive } from '../../core/processes/sidecarReaper.ts';
import { llmTestBed } from '../testing/llmTestBed.ts';

const ANSWER = 'Dear team, we meet at noon.';

function bedWithModel(...more: Parameters<typeof llmTestBed>) {
  const bed = llmTestBed(...more);
  bed.installModel('one', ANSWER);
  const ask = (config = {}, text = 'um hello', model = 'one') =>
    bed.call('processLocalReasoning', text, model, null, config);
  /** As a window does. */
  const startChat = (port: number, signal: AbortSignal | null = null) => {
    const body = JSON.stringify({ messages: [{ role: 'user', content: 'hi' }], stream: true });
    return bed.llm.fetch(`http://127.0.0.1:${port}/v1/chat/completions`, { method: 'POST', body, signal });
  };
  return { ...bed, ask, startChat };
}

describe('the real server', () => {
  test('answers whole and streamed, one request at a time, and is started once', async () => {
    const { ask, call, pushed, starts, home } = bedWithModel();
    expect(await Promise.all([ask(), ask()])).toEqual([
      { success: true, text: ANSWER },
      { success: false, error: 'Already processing a request', code: 'LOCAL_MODEL_BUSY', details: {} },
    ]);
    expect(await call('processLocalReasoningStream', 'r1', 'hi', 'one', null, {})).toEqual({
      success: true,
      text: ANSWER,
    });
    expect(pushed.map(([, piece]) => Object(piece).text).join('|')).toBe('Dear| team,| we| meet| at| noon.');
    expect(await call('llamaServerStatus')).toMatchObject({
      running: true,
      modelName: 'one',
      backend: 'cpu',
    });
    expect(starts()).toEqual(['cpu 16384']);
    const { port } = await call('llamaServerStatus');
    expect((await fetch(`http://127.0.0.1:${port}/props`)).status).toBe(401);
    await call('llamaServerStop');
    expect(existsSync(join(home, 'sidecar-pids/llama.pid'))).toBe(false);
  });

  test('answers each request with its own model, whatever else is being loaded', async () => {
    const { ask, llm, installModel } = bedWithModel();
    installModel('two', 'Another model.');
    const [, answer] = await Promise.all([
      llm.inference.prewarmServer('two'),
      ask(),
      llm.inference.prewarmServer('two'),
    ]);
    expect([answer.text, (await ask({}, 'hi', 'two')).text]).toEqual([ANSWER, 'Another model.']);
  });

  test('cuts an answer off only for a caller who takes a part', async () => {
    const { ask } = bedWithModel();
    expect(await ask({ maxTokens: 2 })).toEqual({ success: true, text: 'Dear team,' });
    for (const wish of [{ requireCompleteOutput: true }, { tellCutOutput: true }])
      expect(await ask({ maxTokens: 2, ...wish })).toEqual({
        success: false,
        error: 'Model output was truncated',
        code: 'OUTPUT_TRUNCATED',
        details: { modelId: 'one' },
      });
  });

  test('is stopped by its request id', async () => {
    const { call, pushed } = bedWithModel();
    const answer = call('processLocalReasoningStream', 'r1', 'hi', 'one', null, {});
    await call('abortLocalReasoningStream', 'r1');
    expect([await answer, pushed]).toEqual([
      { success: false, error: 'The operation was aborted.', aborted: true },
      [],
    ]);
  });

  test('is replaced when it died or hangs, and lets nobody wait', async () => {
    const { ask, call, pids } = bedWithModel({ times: { healthIntervalMs: 50 } });
    expect(await ask()).toMatchObject({ success: true });
    process.kill(Number(pids.at(-1)), 'SIGKILL');
    await vi.waitFor(async () => expect(await call('llamaServerStatus')).toMatchObject({ running: false }));
    expect(await ask()).toMatchObject({ success: true });
    process.kill(Number(pids.at(-1)), 'SIGSTOP');
    expect([await ask(), await ask()]).toMatchObject([{ success: false }, { text: ANSWER }]);
    expect(pids.map(isProcessAlive)).toEqual([false, false, true]);
  });

  test('is spared by a window that opens or chooses another model while it starts or chats, and stops when idle', async () => {
    const { llm, call, pids, startChat } = bedWithModel({ times: { idleMs: 300 } });
    const starting = call('llamaServerStart', 'one');
    await llm.inference.stopServerUnlessInUse();
    const { port } = await starting;
    const chat = await startChat(port);
    await llm.inference.stopServerUnlessInUse();
    await call('llamaServerStop');
    expect(pids.map(isProcessAlive)).toEqual([true]);
    expect(await chat.text()).toContain('[DONE]');
    await vi.waitFor(() => expect(pids.map(isProcessAlive)).toEqual([false]));
  });

  test('gets a larger window only between two chats', async () => {
    const { call, ask, startChat, installModel, pids, starts } = bedWithModel();
    installModel('one', Array.from({ length: 300 }, (_, at) => `word${at}`).join(' '));
    const { port } = await call('llamaServerStart', 'one');
    const chat = await startChat(port);
    process.kill(Number(pids[0]), 'SIGSTOP');
    const answer = ask({ contextSize: 20_000 });
    await call('llamaCppCheck');
    const nextChat = startChat(port);
    process.kill(Number(pids[0]), 'SIGCONT');
    expect(await chat.text()).toContain('word299');
    expect(await (await nextChat).text()).toContain('word299');
    expect([await answer, starts()]).toMatchObject([{ success: true }, ['cpu 16384', 'cpu 32768']]);
  });

  test('answers a chat with its own model, also after the turn of another', async () => {
    const { call, ask, startChat, installModel, pids } = bedWithModel();
    installModel('two', 'Another model.');
    const { port } = await call('llamaServerStart', 'one');
    process.kill(Number(pids[0]), 'SIGSTOP');
    const chats = [startChat(port)];
    const answer = ask({}, 'hi', 'two');
    await call('llamaCppCheck');
    chats.push(startChat(port));
    process.kill(Number(pids[0]), 'SIGCONT');
    for (const chat of chats) expect(await (await chat).text()).toContain(' noon');
    expect((await answer).text).toBe('Another model.');
  });

  test('loads no model for a chat that was given up while it waited', async () => {
    const { call, ask, startChat, installModel, pids, starts } = bedWithModel();
    installModel('two', 'Another model.');
    const { port } = await call('llamaServerStart', 'one');
    process.kill(Number(pids[0]), 'SIGSTOP');
    const chat = startChat(port);
    const answer = ask({}, 'hi', 'two');
    await call('llamaCppCheck');
    const stop = new AbortController();
    const givenUp = expect(startChat(port, stop.signal)).rejects.toThrow('Too late');
    stop.abort(new Error('Too late'));
    process.kill(Number(pids[0]), 'SIGCONT');
    await (await chat).text();
    await Promise.all([answer, givenUp]);
    expect(starts()).toHaveLength(2);
  });

  test('waits for the leftovers of an earlier run, and gives up its start for a stop', async () => {
    const leftovers = deferred<void>();
    const { llm, call, pids } = bedWithModel({ leftoversGone: leftovers.promise });
    const starting = call('llamaServerStart', 'one');
    await call('llamaCppCheck');
    const stopping = llm.inference.restartServer();
    leftovers.resolve();
    await stopping;
    expect([await starting, pids]).toEqual([
      expect.objectContaining({ success: false, code: 'LOCAL_SERVER_UNAVAILABLE' }),
      [],
    ]);
  });
});

describe('the ladder', () => {
  const refusing = (pattern: string) => `case "$*" in ${pattern}) echo no room >&2; exit 1;; esac`;

  test.each([
    ['*draft.gguf*', ['vulkan 32768 draft', 'vulkan 32768']],
    ['*32768*', ['vulkan 32768 draft', 'vulkan 32768', 'vulkan 16384']],
    ['*', ['vulkan 32768 draft', 'vulkan 32768', 'vulkan 16384', 'cpu 32768 draft', 'cpu 32768']],
  ])('steps down from a card that refuses %s', async (pattern, tried) => {
    const { ask, installModel, installServer, starts } = bedWithModel();
    for (const id of ['drafted', 'draft']) installModel(id, ANSWER);
    installServer('vulkan', refusing(pattern));
    installServer('cpu', refusing('*draft.gguf*'));
    expect([(await ask({ contextSize: 20_000 }, 'hi', 'drafted')).text, starts()]).toEqual([ANSWER, tried]);
  });

  test('ends with words for the user, and the output stays out of them', async () => {
    const { ask, call, installServer } = bedWithModel();
    installServer('cpu', 'echo out of memory >&2; kill -KILL $$');
    const refusal = {
      success: false,
      error: 'ONE could not be started on this computer.',
      code: 'LOCAL_SERVER_UNAVAILABLE',
      details: { modelId: 'one', modelName: 'ONE' },
    };
    expect([await ask(), await call('llamaServerStart', 'one')]).toEqual([refusal, refusal]);
  });

  test('brings the earlier window back when a larger one fails, and refuses what does not fit', async () => {
    const { ask, installServer, starts } = bedWithModel();
    installServer('cpu', refusing('*32768*'));
    await ask();
    expect(await ask({ maxTokens: 100 }, 'x'.repeat(30_000))).toMatchObject({
      code: 'CONTEXT_TOO_LARGE',
      details: { modelName: 'ONE', maxContextTokens: 16_384, neededTokens: 30_615 },
    });
    expect(starts()).toEqual(['cpu 16384', 'cpu 32768', 'cpu 16384']);
  });
});

test('a long chat gets the window that it needs', async () => {
  const { call, llm, starts } = bedWithModel();
  const { port } = await call('llamaServerStart', 'one');
  const body = JSON.stringify({ messages: [{ role: 'user', content: 'x'.repeat(30_000) }], max_tokens: 100 });
  const chat = await llm.fetch(`http://127.0.0.1:${port}/v1/chat/completions`, { method: 'POST', body });
  expect([chat.status, starts()]).toEqual([200, ['cpu 16384', 'cpu 32768']]);
  await chat.text();
});

test('what a clean-up begins with is read while the user speaks', async () => {
  const { call, llm, starts } = bedWithModel();
  const systemPrompt = 'Clean up what was said. '.repeat(20);
  await call('readAheadLocalReasoning', 'one', { systemPrompt, textBegin: 'Said: ' });
  const { port } = await call('llamaServerStatus');
  const messages = [
    { role: 'system', content: systemPrompt },
    { role: 'user', content: 'Said: um hello' },
  ];
  const ask = async () => {
    const body = JSON.stringify({ messages, chat_template_kwargs: { enable_thinking: false } });
    const reply = await llm.fetch(`http://127.0.0.1:${port}/v1/chat/completions`, { method: 'POST', body });
    return Object(await reply.json()).timings;
  };
  expect((await ask()).cache_n).toBeGreaterThan(100);
  expect(starts()).toHaveLength(1);
});

test('a prompt that only the server finds too long is refused with its numbers', async () => {
  expect(await bedWithModel().ask({ maxTokens: 100 }, 'x'.repeat(20_000))).toMatchObject({
    code: 'CONTEXT_TOO_LARGE',
    details: { modelId: 'one', modelName: 'ONE', maxContextTokens: 16_384, neededTokens: 20_004 },
  });
});

test('an answer gets the room that the prompt leaves, unless it must be whole', async () => {
  const { ask, starts } = bedWithModel({ totalMemoryBytes: 2 ** 30 });
  expect(await ask({ maxTokens: 16_300 })).toEqual({ success: true, text: ANSWER });
  expect(await ask({ maxTokens: 16_300, requireCompleteOutput: true })).toMatchObject({
    code: 'CONTEXT_TOO_LARGE',
  });
  expect(starts()).toEqual(['cpu 16384']);
});

test.each([
  ['other', 'MODEL_NOT_FOUND'],
  ['two', 'MODEL_NOT_DOWNLOADED'],
])('the model %s is refused with %s, and is not pre-warmed', async (modelId, code) => {
  const { ask, llm, pids } = bedWithModel();
  expect(await ask({}, 'hi', modelId)).toMatchObject({ success: false, code, details: { modelId } });
  expect([await llm.inference.prewarmServer(modelId), pids]).toEqual([false, []]);
});

test('thoughts are taken out of an answer unless the caller wants them', async () => {
  const { ask, installModel } = bedWithModel();
  installModel('one', 'Well <THINK>hm</THINK> yes.');
  expect([(await ask()).text, (await ask({ disableThinking: false })).text]).toEqual([
    'Well  yes.',
    'Well <THINK>hm</THINK> yes.',
  ]);
});

test('another card loads the served model again', async () => {
  const { ask, call, installServer, starts } = bedWithModel();
  await ask();
  installServer('vulkan');
  await call('llamaGpuReset');
  await vi.waitFor(async () =>
    expect(await call('llamaServerStatus')).toMatchObject({ running: true, gpuAccelerated: true }),
  );
  expect(starts()).toEqual(['cpu 16384', 'vulkan 16384']);
});
