/*
 * Runs the helpers that take a model's reply apart, build a request to Anthropic or word a failure
 * on small inputs with known results. The stream readers hold text back between calls, so they get
 * the same input under every cut and a new reader for each. The other cases are tables of pure
 * calls: what goes in stands beside what must come out, and the order of the rows does not matter.
 */
import { expect, it } from 'vitest';
import { anthropicApiError, buildAnthropicMessagesRequest } from './anthropicRequest.ts';
import { finishAnthropicReply } from './anthropicResponse.ts';
import { mapOrvaneCloudError } from './orvaneCloud.ts';
import { extractApiErrorMessage, parseRetryAfterSeconds } from './replyErrors.ts';
import { readSelectionReply } from './selectionEditing.ts';
import { createSseParser, parseSsePayloads } from './serverSentEvents.ts';
import { createThinkTagFilter } from './stripThinking.ts';

/** Every way to cut the text in two, and letter by letter. */
const cuts = (text: string) => [[...text], ...[...text].map((_, at) => [text.slice(0, at), text.slice(at)])];

it.each([
  ['Before<think>hidden</think> after', 'Before after'],
  ['<THINK>a<think>b</think>c</Think>shown', 'shown'],
  ['Shown<think>never closed', 'Shown'],
  ['a</think>b', 'ab'],
  ['İİ 1 < 2 <<think>x</think><th', 'İİ 1 < 2 <<th'],
])('shows of "%s" the same wherever it is cut', (reply, visible) => {
  for (const pieces of cuts(reply)) {
    const filter = createThinkTagFilter();
    // finish() has to come after the last piece: it hands back a held "<th" that never became a
    // tag, but nothing while a block is still open.
    expect(pieces.map((piece) => filter(piece)).join('') + filter.finish()).toBe(visible);
  }
});

it('reads the same events wherever the stream is cut', () => {
  // Covers all three line breaks, a comment line, and a blank line after "id" alone, which yields
  // no event as no data was gathered. Just one blank behind the colon is dropped, so "data:  b"
  // keeps its second. The last "\r" stays held until flush() adds line breaks.
  for (const pieces of cuts(': ping\r\nevent: one\r\ndata: a\rdata:  b\r\rid: 1\n\ndata:last\r')) {
    const parser = createSseParser();
    expect([...pieces.flatMap(parser.push), ...parser.flush()]).toEqual([
      { event: 'one', data: 'a\n b' },
      { event: 'message', data: 'last' },
    ]);
  }
  expect(parseSsePayloads('{"a":1}\nbroken\n{"b":2}')).toEqual([{ a: 1 }, { b: 2 }]);
});

it.each([
  [{ error: { message: ' Wrong key ' }, message: 'Other' }, 'Wrong key'],
  [
    {
      message: {
        detail: [
          { loc: ['body', 'temperature'], msg: 'unsupported' },
          { loc: [0], msg: 'too long' },
        ],
      },
    },
    'temperature: unsupported; too long',
  ],
  [{ detail: 'Not found', error: 'Other' }, 'Not found'],
  [{ error: 'Plain' }, 'Plain'],
  [{ error: { code: 7 } }, '{"code":7}'],
  [['a list'], 'Fallback'],
])('finds the message in %j', (payload, message) => {
  // The rows fix the precedence: error.message beats message, and a detail beats a plain error
  // text. A numeric loc such as 0 gives no prefix.
  expect(extractApiErrorMessage(payload, 'Fallback')).toBe(message);
});

it.each([
  ['120', 120],
  ['-3', 0],
  ['Thu, 01 Jan 1970 00:00:45 GMT', 45],
  ['soon', undefined],
  ['', undefined],
])('reads a Retry-After of "%s"', (header, seconds) => {
  // With now at 0, the date 45 seconds after the epoch gives 45.
  expect(parseRetryAfterSeconds(header, 0)).toBe(seconds);
});

const END = '__ORVANE_SELECTION_COMPLETE_12ab__';
it.each([
  [`Brief${END}`, 'Brief'],
  [`Brief\`${END}\`.`, 'Brief'],
  [`"Brief${END}"`, 'Brief'],
  [`\`\`\`text\nBrief\nand good\n${END}\n\`\`\``, 'Brief\nand good'],
  [`"Hi," said "Ana"${END}`, '"Hi," said "Ana"'],
  [`"Say "no"${END}"`, 'Say "no"'],
  [`<answer>It says much.${END}</answer>`, 'It says much.'],
])('takes the end of a rewrite off with what a model sets around it: %j', (reply, text) => {
  // A closing quote is paired off only if the text starts with one and holds an odd number: `"Say
  // "no"` has three, so the first goes. isWhole is true because a marker was found and cut off.
  expect(readSelectionReply(reply, 'What is this?')).toMatchObject({ text, isWhole: true });
});

it('words a request to Anthropic by what its model takes', () => {
  // toEqual fails on additional fields, so this also proves that the blank system prompt and the
  // temperature are left out. A limit of 0.5 must not end up as 0.
  expect(
    buildAnthropicMessagesRequest('Hi', 'claude-sonnet-5', {
      systemPrompt: ' ',
      temperature: 1,
      maxTokens: 0.5,
    }),
  ).toEqual({
    model: 'claude-sonnet-5',
    max_tokens: 16_000,
    messages: [{ role: 'user', content: 'Hi' }],
  });
  expect(
    buildAnthropicMessagesRequest('Hi', 'claude-haiku-4-5', { systemPrompt: 'Be brief', maxTokens: 150.9 }),
  ).toMatchObject({
    max_tokens: 150,
    temperature: 0.3,
    system: [{ text: 'Be brief', cache_control: { type: 'ephemeral' } }],
  });
});

it("tells Anthropic's refusals in its own words, and keeps a cut-off summary", () => {
  const body = JSON.stringify({ error: { type: 'overloaded_error', message: 'Busy' } });
  expect(anthropicApiError(529, body, '').message).toBe('Anthropic API error (529 overloaded_error): Busy');
  expect(anthropicApiError(502, '{}', 'Bad Gateway').message).toBe('Anthropic API error (502): Bad Gateway');
  expect(() => finishAnthropicReply('No.', 'refusal', {})).toThrow('declined');
  // The same cut-off text is trimmed and kept here, but throws below once complete output is
  // required.
  expect(finishAnthropicReply('Half ', 'max_tokens', {})).toBe('Half');
  expect(() =>
    finishAnthropicReply('Half ', 'model_context_window_exceeded', { requireCompleteOutput: true }),
  ).toThrow('truncated');
});

it.each([
  [{ lastError: { statusCode: 429 } }, 'ORVANE_RATE_LIMITED'],
  [{ statusCode: 502, responseBody: '{"error":{"code":"upstream_error"}}' }, 'ORVANE_RATE_LIMITED'],
  [{ code: 'ORVANE_SIGNED_OUT' }, 'ORVANE_SIGNED_OUT'],
  [{ status: 500, code: 'ITS_OWN' }, 'ITS_OWN'],
])("explains the cloud's failure %j", (failure, code) => {
  // A status may sit inside lastError, and a code of the failure's own outlasts its status 500.
  expect(mapOrvaneCloudError(failure)).toMatchObject({ code });
});
