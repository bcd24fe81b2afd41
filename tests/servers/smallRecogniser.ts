// Stands in for the local whisper server where no speech model is at hand: the same command line and the same
// requests, with a small English recogniser behind them. It takes any file for a model.
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { connect } from 'node:net';
import { parseArgs } from 'node:util';
import { delay } from '../../src/shared/async/delay.ts';
import { isPcm16Mono16kWav } from '../../src/shared/speech/wav.ts';
import { hear, type Sentence } from './smallEar.ts';

const { values } = parseArgs({
  strict: false,
  options: {
    host: { type: 'string', default: '127.0.0.1' },
    port: { type: 'string', default: '8080' },
    'request-path': { type: 'string', default: process.env.WHISPER_REQUEST_PATH ?? '' },
  },
});
const INFERENCE = `${values['request-path']}/inference`;

/** Loading a model takes long enough for somebody else to take the port, and to be asked in its place. */
async function losePort(): Promise<void> {
  // Settles by trying to connect: whoever accepts holds the port, and an error counts as nobody
  // there.
  const isTaken = () =>
    new Promise<boolean>((resolve) => {
      const socket = connect(Number(values.port), '127.0.0.1', () => resolve(true));
      socket.on('error', () => resolve(false)).on('connect', () => socket.destroy());
    });
  while (!(await isTaken())) await delay(20);
  await delay(500);
}
// Awaited before the server is created, so until another program has the port, this one neither
// listens nor answers.
if (process.env.SMALL_RECOGNISER_TROUBLE === 'lose-port') await losePort();

createServer(async (request, response) => {
  try {
    // Awaited inside the try, so that a body that cannot be parsed or a failing recogniser ends in
    // a 500 and not in an unhandled rejection.
    await answer(request, response);
  } catch (failure) {
    console.error(failure);
    reply(response, 500, 'text/plain', String(failure));
  }
}).listen(Number(values.port), String(values.host));

async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
  if (request.url === '/health') return reply(response, 200, 'application/json', '{"status":"ok"}');
  if (request.method !== 'POST' || request.url !== INFERENCE) {
    return reply(response, 404, 'text/plain', `File Not Found (${request.url})`);
  }
  const form = await formOf(request);
  const file = form.get('file');
  // A missing field gives null and a plain text field a string. Both are turned away here.
  if (!(file instanceof Blob)) return reply(response, 400, 'text/plain', 'Invalid request');

  const audio = new Uint8Array(await file.arrayBuffer());
  const verbose = form.get('response_format') === 'verbose_json';
  // Word times cost a slower way of listening, stretch by stretch, so they are asked for only
  // where the answer carries segments.
  const heard = await hear(isPcm16Mono16kWav(audio) ? audio : await convert(audio), { timed: verbose });
  const segments = heard.sentences.map(toSegment);
  // Each segment brings its own leading space, so "One." and "Two." become " One. Two.". A fixed
  // answer comes without sentences, and then its bare text is used.
  const text = segments.map((segment) => segment.text).join('') || heard.text;
  const result = verbose ? { task: 'transcribe', language: 'english', text, segments } : { text };
  reply(response, 200, 'application/json', JSON.stringify(result));
}

/**
 * Passed straight to `map`, so the id is the sentence's index, counted from 0.
 */
const toSegment = ({ text, start, end, words }: Sentence, id: number) => ({
  id,
  text: ` ${text}`,
  start,
  end,
  words: words.map((word) => ({ word: ` ${word.text}`, start: word.start, end: word.end, probability: 1 })),
});

const reply = (response: ServerResponse, status: number, type: string, body: string) => {
  response.writeHead(status, { 'Content-Type': type }).end(body);
};

/**
 * Leaves the multipart parsing to the platform's `Response`, which finds the boundary between the
 * fields in the content type; hence the header is handed on.
 */
const formOf = (request: IncomingMessage): Promise<FormData> =>
  new Response(request as unknown as ReadableStream, {
    headers: { 'Content-Type': request.headers['content-type'] ?? '' },
  }).formData();

async function convert(audio: Uint8Array): Promise<Uint8Array> {
  const args = ['-v', 'error', '-i', 'pipe:0', '-ar', '16000', '-ac', '1', '-f', 'wav', 'pipe:1'];
  // A second of the result takes 32,000 bytes, so the default limit of 1 MiB would end ffmpeg
  // after about half a minute of sound. The `buffer` encoding keeps the pieces as bytes for
  // `Buffer.concat`.
  const ffmpeg = execFile('ffmpeg', args, { encoding: 'buffer', maxBuffer: 2 ** 30 });
  const pieces: Buffer[] = [];
  ffmpeg.stdout?.on('data', (piece) => pieces.push(piece));
  ffmpeg.stdin?.end(audio);
  // Waits for `close` and not `exit`, since output may still be in the pipe when the process has
  // ended.
  await once(ffmpeg, 'close');
  return Buffer.concat(pieces);
}
