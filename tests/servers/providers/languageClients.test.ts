// The providers' own clients, at their own default addresses, as readers of the language models' stand-ins.
import Anthropic from '@anthropic-ai/sdk';
import { GoogleGenAI } from '@google/genai';
import { Mistral } from '@mistralai/mistralai';
import { OpenRouter } from '@openrouter/sdk';
import Groq from 'groq-sdk';
import OpenAI from 'openai';
import { expect, it } from 'vitest';
import { withProviderServer } from '../../../src/service/providers/testing/providersTestBed.ts';
import { KEYS } from './accounts.ts';

const server = withProviderServer();
/**
 * Must equal the text of `usualReply`. Its 22 characters stream as six pieces, and the umlaut and
 * the emoji would show any cut through a character.
 */
const ANSWER = 'Grüße from the model 😀';
const messages = [{ role: 'user' as const, content: 'Hello' }];
/**
 * Blank bytes under the name of a sound file; the transcript comes from `world.heard`, not from
 * them.
 */
const file = new File([Buffer.alloc(4800, 0x20)], 'audio.wav');

async function joined<Event>(
  events: AsyncIterable<Event>,
  textOf: (event: Event) => unknown,
): Promise<string> {
  let text = '';
  // Events without text give undefined, which would otherwise be added as the word `undefined`.
  for await (const event of events) text += textOf(event) ?? '';
  return text;
}

it("OpenAI's client reads an answer in both formats, whole and streamed, and misses a model that is gone", async () => {
  // A null address makes the client use its default and ignore one from the environment. Without
  // retries a refusal surfaces after a single request.
  const openai = new OpenAI({ apiKey: KEYS.openai, baseURL: null, maxRetries: 0 });
  const model = 'gpt-5.5';
  // Without `store: false` the server would note a complaint, and the exact list at the end of
  // this test would not match.
  const question = { model, input: 'Hello', store: false };
  expect((await openai.responses.create(question)).output_text).toBe(ANSWER);
  const events = await openai.responses.create({ ...question, stream: true });
  // Picks the text deltas out of all the named events; the rest count as empty.
  expect(
    await joined(events, (event) => (event.type === 'response.output_text.delta' && event.delta) || ''),
  ).toBe(ANSWER);
  expect((await openai.chat.completions.create({ model, messages })).choices[0]?.message.content).toBe(
    ANSWER,
  );
  await expect(openai.responses.create({ ...question, model: 'gpt-5-mini' })).rejects.toBeInstanceOf(
    OpenAI.NotFoundError,
  );
  // `splice(0)` empties the list while reading it. The single entry also proves that the calls
  // before it gave no cause for complaint.
  expect(server().world.complaints.splice(0)).toEqual(['The model gpt-5-mini does not exist']);
});

it("Anthropic's client reads an answer, whole and streamed, and a list of models page by page", async () => {
  const anthropic = new Anthropic({ apiKey: KEYS.anthropic, maxRetries: 0 });
  const question = { model: 'claude-sonnet-5', max_tokens: 100, messages };
  const { content, stop_reason } = await anthropic.messages.create(question);
  // The answer is the last block, because a thinking block comes before it.
  expect([content.at(-1), stop_reason]).toMatchObject([{ type: 'text', text: ANSWER }, 'end_turn']);
  expect(await anthropic.messages.stream(question).finalText()).toBe(ANSWER);
  // The client fetches further pages by itself while the list is iterated. Each model adds one
  // dot, so the length of the text counts the models.
  server().world.models = Array.from({ length: 30 }, (_, at) => `claude-${at}`);
  expect(await joined(anthropic.models.list(), ({ id }) => id && '.')).toHaveLength(30);
});

it("Gemini's client reads an answer, whole and streamed", async () => {
  const { models } = new GoogleGenAI({ apiKey: KEYS.gemini });
  // `extraBody` puts `store: false` into the request, without which the server notes that the
  // request is kept.
  const question = {
    model: 'gemini-3.5-flash',
    contents: 'Hello',
    config: { httpOptions: { extraBody: { store: false } } },
  };
  expect((await models.generateContent(question)).text).toBe(ANSWER);
  // The client's `text` leaves out parts marked as thoughts, so the leading one does not appear in
  // the result.
  expect(await joined(await models.generateContentStream(question), ({ text }) => text)).toBe(ANSWER);
});

it("Groq's client reads an answer, and a transcript with its times", async () => {
  const groq = new Groq({ apiKey: KEYS.groq, maxRetries: 0 });
  // No reasoning effort is sent; for a `gpt-oss` model the server would refuse `none`.
  const question = { model: 'openai/gpt-oss-20b', messages };
  expect((await groq.chat.completions.create(question)).choices[0]?.message.content).toBe(ANSWER);
  const stream = await groq.chat.completions.create({ ...question, stream: true });
  // The first chunk has only a role and the last an empty delta, so both add nothing.
  expect(await joined(stream, ({ choices }) => choices[0]?.delta.content)).toBe(ANSWER);
  const heard = await groq.audio.transcriptions.create({
    file,
    model: 'whisper-large-v3',
    response_format: 'verbose_json',
  });
  // The expected text is read from the world, so it holds whatever the server is set to hear.
  expect(heard).toMatchObject({ text: server().world.heard, segments: [{ start: 0.5 }] });
});

it("Mistral's client reads a transcript with its speakers", async () => {
  const { audio } = new Mistral({ apiKey: KEYS.mistral });
  const wish = {
    file,
    model: 'voxtral-mini-latest',
    diarize: true,
    timestampGranularities: ['segment' as const],
  };
  // Only the named fields are compared; others in the answer may differ.
  expect(await audio.transcriptions.complete(wish)).toMatchObject({
    text: server().world.heard,
    segments: [{ speakerId: 'speaker_1', start: 0.5 }],
  });
});

it("OpenRouter's client reads an answer to a question that asks for no thoughts", async () => {
  const { chat } = new OpenRouter({ apiKey: KEYS.openrouter });
  // The server refuses a `reasoning` without an effort. `none` passes, being a non-empty string.
  const chatRequest = { model: 'qwen/qwen3-32b', messages, reasoning: { effort: 'none' as const } };
  const reply = await chat.send({ chatRequest });
  expect(reply).toMatchObject({ choices: [{ message: { content: ANSWER } }] });
});
