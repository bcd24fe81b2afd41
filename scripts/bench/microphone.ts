import { spawn } from 'node:child_process';
import { join } from 'node:path';
import type { VirtualDesktop } from '../../tests/desktop/virtualDesktop.ts';

const SAMPLES_PER_MS = 16;
const SENTENCE =
  'we will open the window and read the first page of the book, and then we will close it again and go home';
/** So much of a recording tells where in the speech it begins. The encoder needs a moment to become exact. */
const COMPARED = { from: 50 * SAMPLES_PER_MS, to: 350 * SAMPLES_PER_MS };

/** Speech that never ends, in the microphone of a virtual desktop, and when each moment of it was heard there. */
export class Microphone {
  readonly #pieces: Buffer[] = [];
  #length = 0;
  /** When the first sample was heard: pieces arrive late at times, but never early. */
  #startedAt = Number.POSITIVE_INFINITY;

  static async open(desktop: VirtualDesktop): Promise<Microphone> {
    const sentence = join(desktop.home, 'sentence.wav');
    const speech = join(desktop.home, 'speech.wav');
    await desktop.run('flite', ['-voice', 'rms', '-t', SENTENCE, '-o', sentence]);
    await desktop.run('sox', [sentence, speech, 'repeat', '600']);
    desktop.start('paplay', ['--latency-msec=20', '-d', 'vmicpipe', speech]);
    return new Microphone(desktop);
  }

  private constructor({ env }: VirtualDesktop) {
    const format = ['--format=float32le', `--rate=${SAMPLES_PER_MS}000`, '--channels=1'];
    // a listener in a hurry keeps the microphone from handing its sound over in pieces of seconds
    const args = ['--latency-msec=5', '-d', 'vmic', ...format];
    const recorder = spawn('parec', args, { env, stdio: ['ignore', 'pipe', 'ignore'] });
    recorder.stdout.on('data', (piece: Buffer) => {
      this.#pieces.push(piece);
      this.#length += piece.length / Float32Array.BYTES_PER_ELEMENT;
      this.#startedAt = Math.min(this.#startedAt, performance.now() - this.#length / SAMPLES_PER_MS);
    });
  }

  /** When the first sound of a recording was heard, which began after `earliest` and within the second after it. */
  startOf(recording: Float32Array, earliest: number): number {
    const heard = samplesOf(Buffer.concat(this.#pieces));
    const first = Math.round((earliest - this.#startedAt) * SAMPLES_PER_MS);
    const pattern = recording.subarray(COMPARED.from, COMPARED.to);
    let best = { position: first, likeness: 0 };
    for (let position = first; position < first + 1000 * SAMPLES_PER_MS; position++) {
      const start = position + COMPARED.from;
      const likeness = likenessOf(pattern, heard.subarray(start, start + pattern.length));
      if (likeness > best.likeness) best = { position, likeness };
    }
    if (best.likeness < 0.8) throw new Error('The recording holds something else than the speech');
    return this.#startedAt + best.position / SAMPLES_PER_MS;
  }
}

/** Of a sound file in any format. */
export async function decode({ env }: VirtualDesktop, file: string): Promise<Float32Array> {
  const format = ['-f', 'f32le', '-ar', `${SAMPLES_PER_MS}000`, '-ac', '1'];
  const decoder = spawn('ffmpeg', ['-v', 'error', '-i', file, ...format, '-'], {
    env,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  return samplesOf(Buffer.concat(await decoder.stdout.toArray()));
}

const samplesOf = (bytes: Buffer): Float32Array =>
  new Float32Array(bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + (bytes.length & ~3)));

/** 1 for the same sound, however loud. */
function likenessOf(one: Float32Array, other: Float32Array): number {
  let product = 0;
  let oneSquare = 0;
  let otherSquare = 0;
  for (let index = 0; index < one.length; index++) {
    const [first, second] = [one[index] ?? 0, other[index] ?? 0];
    product += first * second;
    oneSquare += first * first;
    otherSquare += second * second;
  }
  return product / Math.sqrt(oneSquare * otherSquare || 1);
}
