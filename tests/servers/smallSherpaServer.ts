// Stands in for the two sherpa servers where no speech model is at hand: the same command lines and the same two
// protocols, with a small English recogniser behind them. Its own file name says which of the two it is.
import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { parseArgs } from 'node:util';
import { type WebSocket, WebSocketServer } from 'ws';
import { SerialQueue } from '../../src/shared/async/serialQueue.ts';
import { buildWav } from '../../src/window/recording/audio/wavBuilder.ts';
import { hear, isSilent } from './smallEar.ts';

const SAMPLE_RATE = 16_000;
const PAUSE_AFTER_SEGMENT = 0.8 * SAMPLE_RATE;

const { values } = parseArgs({
  strict: false,
  options: { port: { type: 'string', default: '6006' }, tokens: { type: 'string', default: '' } },
});
if (!existsSync(String(values.tokens))) {
  console.error(`--tokens: '${values.tokens}' does not exist`);
  process.exit(255);
}

const isOnline = basename(process.argv[1] ?? '').includes('online');
const server = new WebSocketServer({ host: '127.0.0.1', port: Number(values.port), maxPayload: 2 ** 30 });
server.on('connection', isOnline ? hearWhileSpoken : hearClip);
server.on('listening', () => console.error(`Listening on: ${values.port}`));

/** One frame holds the rate, the number of bytes that follow, and the samples. */
function hearClip(client: WebSocket): void {
  client.on('message', async (message: Buffer, isBinary) => {
    if (!isBinary) return client.close();
    const [rate, bytes] = [message.readInt32LE(0), message.readInt32LE(4)];
    if (rate !== SAMPLE_RATE || bytes !== message.length - 8) return client.close(1003);
    client.send(JSON.stringify(await recognise(toSamples(message.subarray(8)))));
  });
}

/** Frames hold nothing but samples. What was heard so far is told again and again until the speaker pauses. */
function hearWhileSpoken(client: WebSocket): void {
  const queue = new SerialQueue();
  let spoken = new Float32Array();
  let heardSamples = 0;
  let segment = 0;
  const tell = async (isOver: boolean) => {
    const heard = spoken;
    if (heard.length < (isOver ? 1 : heardSamples + SAMPLE_RATE)) return;
    heardSamples = heard.length;
    const { text, ...rest } = await recognise(heard);
    const isFinal = isOver || isSilent(heard.subarray(-PAUSE_AFTER_SEGMENT));
    if (text) client.send(JSON.stringify({ text, ...rest, segment, start_time: 0, is_final: isFinal }));
    if (!text || !isFinal) return;
    segment++;
    spoken = spoken.slice(heard.length);
    heardSamples = 0;
  };
  client.on('message', async (message: Buffer, isBinary) => {
    if (!isBinary) {
      await queue.run(() => tell(true));
      client.send('Done!');
      return;
    }
    spoken = joined(spoken, toSamples(message));
    void queue.run(() => tell(false));
  });
}

async function recognise(samples: Float32Array) {
  const wav = buildWav([Int16Array.from(samples, (sample) => sample * 32_767)], SAMPLE_RATE);
  const { text, sentences } = await hear(wav);
  const words = sentences.flatMap((sentence) => sentence.words);
  return {
    text,
    tokens: words.map((word) => ` ${word.text}`),
    timestamps: words.map(({ start }) => start),
    durations: words.map(({ start, end }) => end - start),
  };
}

function joined(first: Float32Array, second: Float32Array): Float32Array<ArrayBuffer> {
  const both = new Float32Array(first.length + second.length);
  both.set(first);
  both.set(second, first.length);
  return both;
}

/** A message may begin anywhere in its memory. */
const toSamples = (bytes: Buffer) => new Float32Array(Uint8Array.from(bytes).buffer);
