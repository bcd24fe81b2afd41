// Stands in for the local speech server where no speech model is at hand: the same command line and the same requests,
// with a small English recogniser behind them. It takes any file for a model.
//
// Tests bring it into trouble through its environment:
//   SMALL_RECOGNISER_TROUBLE   exit-early | ignore-sigterm | die-during-request
//   SMALL_RECOGNISER_ANSWER    answered to every recording, without listening to it
//   SMALL_RECOGNISER_DELAY_MS  how long each answer takes at least
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { parseArgs } from 'node:util';
import { delay } from '../../src/shared/async/delay.ts';
import { computeFloat32RMS, isPcm16Mono16kWav, wavToFloat32Samples } from '../../src/shared/speech/wav.ts';
import { PocketSphinx, type Word } from './pocketSphinx.ts';

const { SMALL_RECOGNISER_TROUBLE: trouble, SMALL_RECOGNISER_ANSWER: fixedAnswer } = process.env;
const leastDelay = Number(process.env.SMALL_RECOGNISER_DELAY_MS ?? 0);
const QUIET = 0.005;
const PAUSE_BETWEEN_SENTENCES = 0.5;

const { values } = parseArgs({
  strict: false,
  options: {
    host: { type: 'string', default: '127.0.0.1' },
    port: { type: 'string', default: '8080' },
    'inference-path': { type: 'string', default: '/inference' },
  },
});

if (trouble === 'exit-early') {
  console.error('no usable device');
  process.exit(3);
}
const recogniser = fixedAnswer === undefined ? new PocketSphinx() : null;
for (const signal of ['SIGTERM', 'SIGINT'] as const) {
  process.on(signal, async () => {
    if (trouble === 'ignore-sigterm') return;
    await recogniser?.stop();
    process.exit(0);
  });
}

createServer(async (request, response) => {
  try {
    await answer(request, response);
  } catch (failure) {
    console.error(failure);
    reply(response, 500, 'text/plain', String(failure));
  }
}).listen(Number(values.port), String(values.host));

async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
  if (request.url === '/health') return reply(response, 200, 'application/json', '{"status":"ok"}');
  if (request.method !== 'POST' || request.url !== values['inference-path']) {
    return reply(response, 404, 'text/plain', `File Not Found (${request.url})`);
  }
  const form = await formOf(request);
  const file = form.get('file');
  if (!(file instanceof Blob)) return reply(response, 400, 'text/plain', 'Invalid request');
  if (trouble === 'die-during-request') process.kill(process.pid, 'SIGKILL');

  const [words] = await Promise.all([hear(new Uint8Array(await file.arrayBuffer())), delay(leastDelay)]);
  const segments = sentencesOf(words);
  const text = fixedAnswer ?? segments.map((segment) => segment.text).join('');
  const verbose = form.get('response_format') === 'verbose_json';
  const result = verbose ? { task: 'transcribe', language: 'english', text, segments } : { text };
  reply(response, 200, 'application/json', JSON.stringify(result));
}

const reply = (response: ServerResponse, status: number, type: string, body: string) => {
  response.writeHead(status, { 'Content-Type': type }).end(body);
};

const formOf = (request: IncomingMessage): Promise<FormData> =>
  new Response(request as unknown as ReadableStream, {
    headers: { 'Content-Type': request.headers['content-type'] ?? '' },
  }).formData();

async function hear(audio: Uint8Array): Promise<Word[]> {
  if (!recogniser) return [];
  const wav = isPcm16Mono16kWav(audio) ? audio : await convert(audio);
  // Given noise alone, the recogniser makes words of it.
  return isSilent(wavToFloat32Samples(wav)) ? [] : recogniser.recognise(wav);
}

/** Speech is louder than the room for at least a tenth of a second. */
function isSilent(samples: Float32Array): boolean {
  const tenth = 1600;
  for (let start = 0; start < samples.length; start += tenth) {
    if (computeFloat32RMS(samples.subarray(start, start + tenth)) > QUIET) return false;
  }
  return true;
}

async function convert(audio: Uint8Array): Promise<Uint8Array> {
  const args = ['-v', 'error', '-i', 'pipe:0', '-ar', '16000', '-ac', '1', '-f', 'wav', 'pipe:1'];
  const ffmpeg = execFile('ffmpeg', args, { encoding: 'buffer', maxBuffer: 2 ** 30 });
  const pieces: Buffer[] = [];
  ffmpeg.stdout?.on('data', (piece) => pieces.push(piece));
  ffmpeg.stdin?.end(audio);
  await once(ffmpeg, 'close');
  return Buffer.concat(pieces);
}

/** Writes as the real server does: a sentence begins with a blank and a capital letter and ends with a full stop. */
function sentencesOf(words: readonly Word[]) {
  const sentences: Word[][] = [];
  for (const [index, word] of words.entries()) {
    const pause = word.start - (words[index - 1]?.end ?? Number.NEGATIVE_INFINITY);
    if (pause > PAUSE_BETWEEN_SENTENCES) sentences.push([]);
    sentences.at(-1)?.push(word);
  }
  return sentences.map((sentence, id) => {
    const text = sentence.map((word) => word.text.replace(/^i(?=$|')/, 'I')).join(' ');
    return {
      id,
      text: ` ${text.charAt(0).toUpperCase()}${text.slice(1)}.`,
      start: sentence[0]?.start ?? 0,
      end: sentence.at(-1)?.end ?? 0,
      words: sentence.map(({ text: word, start, end }) => ({ word: ` ${word}`, start, end, probability: 1 })),
    };
  });
}
