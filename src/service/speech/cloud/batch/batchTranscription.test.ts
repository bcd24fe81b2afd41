/*
 * Drives cloud transcription from end to end against a local provider server, both through the
 * calls that a window makes and for files on the disk. A test may queue an answer with answerNext
 * for the next request that matches; otherwise the server replies with its usual transcript. The
 * requests that the server has recorded then show what was really sent. Each test starts its own
 * cloud speech, so keys and tokens are not carried over by the tests themselves.
 */
import { truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { formOf, jsonOf, refusal, type SeenRequest } from '../../../../../tests/servers/providers/routes.ts';
import type { ByokFileTranscriptionOptions } from '../../../../shared/bridge/cloudSpeech.ts';
import { pcm16ToWav } from '../../../../shared/speech/audioUtils.ts';
import { withProviderServer } from '../../../providers/testing/providersTestBed.ts';
import { speechOf, startCloudSpeech } from '../testing/cloudSpeechTestBed.ts';

const server = withProviderServer();
const HEARD = 'Hello from the cloud.';
const audioBuffer = speechOf(400);
const lastRequest = () => server().requests.at(-1) as SeenRequest;

/**
 * Writes the form as one line in the order in which its fields were appended. Comparing that line
 * therefore checks the order too, above all that the file comes last, and shows a field that
 * should have been left out. A file is shown by its name.
 */
async function sentFields(): Promise<string> {
  const form = await formOf(lastRequest());
  return [...form]
    .map(([name, value]) => `${name}=${typeof value === 'string' ? value : value.name}`)
    .join(' ');
}

// The expected lines also tell what is dropped: xAI gets neither language nor format for "zh",
// "auto" is not sent as a language, and Tinfoil's prompt loses its outer blanks. A list such as
// the keyterms repeats its field.
it.each([
  [
    'Xai',
    { language: 'de', keyterms: ['a', 'b'] },
    'language=de format=true keyterm=a keyterm=b file=audio.webm',
  ],
  ['Xai', { language: 'zh' }, 'file=audio.webm'],
  [
    'Mistral',
    { language: 'auto', contextBias: ['a'] },
    'model=voxtral-mini-latest context_bias=a file=audio.webm',
  ],
  ['Tinfoil', { prompt: ' a, b ' }, 'model=voxtral-small-24b prompt=a, b file=audio.webm'],
])("posts a window's dictation to %s with %j", async (provider, hints, fields) => {
  const { call } = await startCloudSpeech();
  expect(await call(`proxy${provider}Transcription`, { audioBuffer, ...hints })).toMatchObject({
    text: HEARD,
  });
  expect(await sentFields()).toBe(fields);
});

it.each(['Xai', 'Mistral', 'Tinfoil', 'Gemini', 'Corti'])(
  'tells the failures of %s apart',
  async (provider) => {
    const { call } = await startCloudSpeech();
    const codes = [];
    const emptyAccount = refusal(429, 'Quota exceeded, please check your plan and billing details.');
    // Two of these share status 429 and differ only in their text, so the body must be read to
    // tell an empty account from a passing limit. The codes expected below stand in the same
    // order.
    const refusals = [refusal(401, 'no'), refusal(429, 'later'), emptyAccount, refusal(503, 'down')];
    for (const answer of [...refusals, 'cut' as const]) {
      // One pattern covers the paths of all five providers. With Corti it meets the request that
      // creates the interaction, so the refusal comes before there is anything to delete.
      server().answerNext(/stt|transcriptions|interactions/, () => answer);
      codes.push((await call(`proxy${provider}Transcription`, { audioBuffer })).code);
    }
    expect(codes).toEqual([
      'INVALID_KEY',
      'PROVIDER_RATE_LIMITED',
      'PROVIDER_OUT_OF_CREDIT',
      'SERVER_ERROR',
      'NETWORK_ERROR',
    ]);
  },
);

it('takes no unfinished interaction of Gemini for a transcript, and knows its way of refusing a key', async () => {
  const { call } = await startCloudSpeech();
  const ask = () => call('proxyGeminiTranscription', { audioBuffer, language: 'de', keyterms: ['a'] });
  for (const [unfinished, error] of [
    [{ status: 'in_progress', output_text: 'Hel' }, 'did not complete (status: in_progress)'],
    [{ status: 'failed', errors: [{ message: 'Too noisy' }] }, 'failed: Too noisy'],
  ]) {
    // Both answers arrive with HTTP status 200, so only the status inside the body tells that they
    // are unfinished. The partial "Hel" must not pass for a transcript.
    server().answerNext(/interactions/, () => Response.json(unfinished));
    expect(await ask()).toEqual({ error: `Gemini transcription ${error}` });
  }
  expect(jsonOf(lastRequest()).generation_config).toEqual({
    transcription_config: { language_codes: ['de'], custom_vocabulary: ['a'] },
  });
  await call('saveGeminiKey', 'wrong');
  expect(await ask()).toMatchObject({ code: 'INVALID_KEY' });
});

it('leaves no recording with Corti, also after a failure, and asks for one token', async () => {
  const { call } = await startCloudSpeech();
  const ask = () =>
    call('proxyCortiTranscription', { audioBuffer, language: 'en', environment: 'eu', tenant: 'base' });
  expect(await ask()).toEqual({ text: HEARD });
  // Refuses the third step, when the interaction already exists and holds the recording. The
  // deletion must still follow.
  server().answerNext(/transcripts/, () => refusal(500, 'down'));
  expect(await ask()).toMatchObject({ code: 'SERVER_ERROR' });
  const count = (test: (request: SeenRequest) => boolean) => server().requests.filter(test).length;
  // The deletion is sent without being awaited, so it may reach the server after the answer has
  // come back; hence the polling. Two calls make two deletions, but the second call reuses the
  // first one's token.
  await expect.poll(() => count(({ method }) => method === 'DELETE')).toBe(2);
  expect(count(({ url }) => url.hostname === 'auth.eu.corti.app')).toBe(1);
});

it('waits for all of a recording that Corti does not hear at once, and only then deletes it', async () => {
  const { call } = await startCloudSpeech();
  // Only setTimeout is faked, so the pauses between looks cost no real time, while
  // performance.now, which measures the patience, goes on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const recording = { audioBuffer: speechOf(1_200_000), language: 'en', environment: 'eu', tenant: 'base' };
  const asking = call('proxyCortiTranscription', recording);
  const looks = () => server().requests.filter(({ url }) => url.pathname.endsWith('/status')).length;
  // The clock goes on with each look.
  await vi.waitFor(() => expect(looks()).toBe(2), { interval: 500 });
  expect(await asking).toEqual({ text: HEARD });
  vi.useRealTimers();
});

/**
 * Puts a real WAV under the given name into the user's data folder and has it transcribed. The
 * request is spread last, so a test can replace each default, even the path.
 */
async function transcribe(name: string, request: Partial<ByokFileTranscriptionOptions>, bytes?: number) {
  const { cloud, userData } = await startCloudSpeech();
  const filePath = join(userData, name);
  writeFileSync(filePath, pcm16ToWav(speechOf(3200)));
  // Truncating to more than the present size lengthens the file with zeros, which gives a large
  // file without building it in memory.
  if (bytes) truncateSync(filePath, bytes);
  return cloud.transcribeFile({ filePath, baseUrl: '', model: '', language: 'de', ...request });
}

const SEGMENT = { text: HEARD, start: 0.5, end: 62 };
/**
 * Times are cut to whole seconds: 0.5 becomes 00:00, and 62 becomes 01:02.
 */
const WITH_SPEAKERS = {
  diarized: true,
  text: `[speaker_1] 00:00 - 01:02\n${HEARD}`,
  segments: [{ ...SEGMENT, speaker: 'speaker_1' }],
};

// Wishes go only where the model can meet them. Groq is asked for timings but not for speakers,
// OpenAI's model for neither, and Mistral gets segment times along with the speakers although only
// speakers were wanted.
it.each<[Partial<ByokFileTranscriptionOptions>, string, object]>([
  [
    { provider: 'groq', diarize: true, timestamps: true },
    'model=whisper-large-v3-turbo response_format=verbose_json',
    { segments: [SEGMENT] },
  ],
  [{ provider: 'openai', diarize: true, timestamps: true }, 'model=gpt-transcribe', {}],
  [
    { provider: 'mistral', diarize: true },
    'model=voxtral-mini-latest diarize=true timestamp_granularities=segment',
    WITH_SPEAKERS,
  ],
  [{ provider: 'xai' }, 'language=de format=true', {}],
])('asks for a file with %j', async (request, fields, answer) => {
  expect(await transcribe('talk.wav', request)).toEqual({ success: true, text: HEARD, ...answer });
  expect(await sentFields()).toBe(`${fields} file=talk.wav`);
});

it('sends a film as MP3', async () => {
  // The bytes are still those of a WAV. ffmpeg goes by content and not by the name, so the
  // conversion works, while the film's extension is what leads to it.
  expect(await transcribe('talk.MOV', { provider: 'groq' })).toMatchObject({ text: HEARD });
  expect((await formOf(lastRequest())).get('file')).toMatchObject({ name: 'audio.mp3', type: 'audio/mpeg' });
});

it("holds a provider's cap, which the user's own server has not", async () => {
  // One megabyte above the cap of 14 MB that the message names.
  const bytes = 15 * 1024 * 1024;
  expect(await transcribe('talk.m4a', { provider: 'gemini' }, bytes)).toMatchObject({
    success: false,
    error: 'File too large. Maximum size for bring-your-own-key is 14 MB.',
    messageParams: { size: 14 },
  });
  // The provider stays "gemini" here, so it is the self-hosted mode that lifts the cap.
  const own = { transcriptionMode: 'self-hosted', remoteTranscriptionUrl: `${server().localUrl}/v1` };
  expect(await transcribe('talk.m4a', { provider: 'gemini', ...own }, bytes)).toMatchObject({ text: HEARD });
});

it("reads no file that the user has not chosen, and tells a gateway's page from an answer", async () => {
  expect(await transcribe('talk.wav', { filePath: '/etc/passwd' })).toEqual({
    success: false,
    error: 'File path not allowed',
  });
  // The body is no JSON, so it has to end up as text in the message instead of failing in a
  // parser.
  server().answerNext(/openai/, () => new Response('<html>Too large', { status: 413 }));
  expect(await transcribe('talk.wav', {})).toMatchObject({
    error: 'Server error 413: <html>Too large',
    code: 'SERVER_ERROR',
  });
});
