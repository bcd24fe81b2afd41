// What the stand-ins for the local speech servers hear with: a small English recogniser. Tests bring the servers into
// trouble through their environment:
//   SMALL_RECOGNISER_TROUBLE   exit-early | lose-port | ignore-sigterm | die-during-request
//   SMALL_RECOGNISER_ANSWER    answered to every recording, without listening to it
//   SMALL_RECOGNISER_DELAY_MS  how long each answer takes at least
import { delay } from '../../src/shared/async/delay.ts';
import { loudnessFrames } from '../../src/shared/meetings/words/loudness.ts';
import { pcm16ToWav } from '../../src/shared/speech/audioUtils.ts';
import { computeFloat32RMS, wavToFloat32Samples, wavToInt16Samples } from '../../src/shared/speech/wav.ts';
import { PocketSphinx, type Word } from './pocketSphinx.ts';

const { SMALL_RECOGNISER_TROUBLE: trouble, SMALL_RECOGNISER_ANSWER: fixedAnswer } = process.env;
const leastDelay = Number(process.env.SMALL_RECOGNISER_DELAY_MS ?? 0);
const QUIET = 0.005;
const PAUSE_BETWEEN_SENTENCES = 0.5;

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

export interface Sentence extends Word {
  words: Word[];
}

export interface Heard {
  text: string;
  sentences: Sentence[];
}

/** Takes a WAV file of 16 kHz, one channel and 16 bits. */
export async function hear(wav: Uint8Array, { timed = false } = {}): Promise<Heard> {
  if (trouble === 'die-during-request') process.kill(process.pid, 'SIGKILL');
  // Given noise alone, the recogniser makes words of it.
  const listens = recogniser && !isSilent(wavToFloat32Samples(wav));
  const [words] = await Promise.all([listens ? listen(recogniser, wav, timed) : [], delay(leastDelay)]);
  const sentences = sentencesOf(words);
  return { text: fixedAnswer ?? sentences.map((sentence) => sentence.text).join(' '), sentences };
}

/** The recogniser skips pauses without counting their time, so where times matter it hears one stretch at a time. */
async function listen(ear: PocketSphinx, wav: Uint8Array, timed: boolean): Promise<Word[]> {
  if (!timed) return ear.recognise(wav);
  const samples = wavToInt16Samples(wav);
  const sound = loudnessFrames(samples, 16_000).map((level) => (level > 20 * Math.log10(QUIET) ? '#' : ' '));
  const words: Word[] = [];
  for (const { index, 0: stretch } of sound.join('').matchAll(/#( {0,4}#)*/g)) {
    const from = Math.max(0, index - 1);
    const piece = samples.slice(from * 1600, (index + stretch.length + 2) * 1600);
    for (const { text, start, end } of await ear.recognise(pcm16ToWav(new Uint8Array(piece.buffer)))) {
      words.push({ text, start: start + from / 10, end: end + from / 10 });
    }
  }
  return words;
}

/** Speech is louder than the room for at least a tenth of a second. */
export function isSilent(samples: Float32Array): boolean {
  const tenth = 1600;
  for (let start = 0; start < samples.length; start += tenth) {
    if (computeFloat32RMS(samples.subarray(start, start + tenth)) > QUIET) return false;
  }
  return true;
}

/** Writes as the real servers do: a sentence begins with a capital letter and ends with a full stop. */
function sentencesOf(words: readonly Word[]): Sentence[] {
  const sentences: Word[][] = [];
  for (const [index, word] of words.entries()) {
    const pause = word.start - (words[index - 1]?.end ?? Number.NEGATIVE_INFINITY);
    if (pause > PAUSE_BETWEEN_SENTENCES) sentences.push([]);
    sentences.at(-1)?.push(word);
  }
  return sentences.map((sentence) => {
    const text = sentence.map((word) => word.text.replace(/^i(?=$|')/, 'I')).join(' ');
    return {
      text: `${text.charAt(0).toUpperCase()}${text.slice(1)}.`,
      start: sentence[0]?.start ?? 0,
      end: sentence.at(-1)?.end ?? 0,
      words: sentence,
    };
  });
}
