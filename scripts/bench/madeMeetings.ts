import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { MeetingAudioArchive } from '../../src/service/meetings/archive/meetingAudioArchive.ts';
import { reprocessMeeting } from '../../src/service/meetings/pass/reprocessMeeting.ts';
import type { TimedWord } from '../../src/shared/meetings/words/timedWords.ts';
import { realPass, type Utterance, wordsUnderTheirVoice } from '../../tests/servers/realMeeting.ts';
import type { Figure } from './figure.ts';

const execute = promisify(execFile);
const RATE = 24_000;
const START = 1_800_000_000_000;
/** How many people are on the call, and for how long. */
const MEETINGS = [
  { people: 2, minutes: 5 },
  { people: 4, minutes: 5 },
  { people: 6, minutes: 5 },
  { people: 3, minutes: 20 },
  { people: 4, minutes: 60 },
];
const SENTENCES_OF_A_VOICE = 25;

export interface SpokenText {
  voice: string;
  file: string;
  text: string;
}

interface Voice {
  name: string;
  sentences: ReadonlyArray<{ text: string; samples: Int16Array }>;
}

async function decode(file: string): Promise<Int16Array> {
  const format = ['-ar', String(RATE), '-ac', '1', '-f', 's16le', '-'];
  const { stdout } = await execute('ffmpeg', ['-v', 'error', '-i', file, ...format], {
    encoding: 'buffer',
    maxBuffer: 64 << 20,
  });
  return new Int16Array(Uint8Array.from(stdout).buffer);
}

/** These can say anything; of others there are recordings. */
async function speak(name: string, texts: readonly string[], folder: string): Promise<Voice> {
  const file = join(folder, `${name}.wav`);
  const sentences = [];
  for (const text of texts) {
    await execute('flite', ['-voice', name, '-t', text, '-o', file]);
    sentences.push({ text, samples: await decode(file) });
  }
  return { name, sentences };
}

async function gatherVoices(recorded: readonly SpokenText[], folder: string): Promise<Voice[]> {
  const texts = [...new Set(recorded.flatMap(({ text }) => text.split(/(?<=[.?!]) /)))];
  const made = ['slt', 'rms', 'awb', 'kal'].map((name, place) =>
    speak(name, texts.filter((_, index) => index % 4 === place).slice(0, SENTENCES_OF_A_VOICE), folder),
  );
  const heard = ['joe', 'jm_kumo'].map(async (name) => ({
    name,
    sentences: await Promise.all(
      recorded
        .filter(({ voice }) => voice === name)
        .map(async ({ file, text }) => ({ text, samples: await decode(file) })),
    ),
  }));
  return Promise.all([...made, ...heard]);
}

/** The same meeting each time. */
function numbersFrom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

/** People who take turns with short pauses, and now and then begin before another has ended. */
function makeMeeting(voices: readonly Voice[], minutes: number) {
  const random = numbersFrom(voices.length * 1000 + minutes);
  const samples = new Int16Array(minutes * 60 * RATE);
  const script: Utterance[] = [];
  let last: Voice | undefined;
  for (let at = RATE; ; ) {
    const others = voices.filter((voice) => voice !== last);
    const voice = others[Math.floor(random() * others.length)];
    const sentence = voice?.sentences[Math.floor(random() * voice.sentences.length)];
    if (!voice || !sentence || at + sentence.samples.length > samples.length) return { samples, script };
    for (const [index, value] of sentence.samples.entries())
      samples[at + index] = (samples[at + index] ?? 0) / 2 + value / 2;
    const [start, end] = [at / RATE, (at + sentence.samples.length) / RATE];
    script.push({ start, end, speaker: voice.name, text: sentence.text });
    last = voice;
    at += sentence.samples.length + Math.round((random() * 1.4 - 0.2) * RATE);
  }
}

/** The words as a recogniser would time them that makes no mistakes: here only the voices count. */
const wordsOf = (script: readonly Utterance[]): TimedWord[] =>
  script
    .flatMap(({ start, end, text }) => {
      const words = text.split(' ');
      const length = (end - start) / words.length;
      return words.map((word, index) => ({
        word,
        start: start + index * length,
        end: start + (index + 1) * length,
      }));
    })
    .sort((one, other) => one.start - other.start);

/** The share of words that a pass over each of these meetings gives to somebody else than who said them. */
export async function wordsUnderAWrongVoice(
  models: string,
  recorded: readonly SpokenText[],
): Promise<Figure> {
  const home = mkdtempSync(join(tmpdir(), 'orvane-meetings-'));
  const [pass, voices] = [await realPass(models, home), await gatherVoices(recorded, home)];
  const archive = new MeetingAudioArchive({ root: home });
  const values: number[] = [];
  for (const [index, { people, minutes }] of MEETINGS.entries()) {
    const { samples, script } = makeMeeting(voices.slice(0, people), minutes);
    const pcmPath = join(home, 'call.pcm');
    writeFileSync(pcmPath, samples);
    const meta = await archive.archive(index + 1, { system: { pcmPath, startedAt: START, gaps: [] } });
    const transcribe = async () => ({ words: wordsOf(script) });
    const result = meta && (await reprocessMeeting(meta, { ...pass, transcribe }));
    const { told, right } = wordsUnderTheirVoice(result, script);
    values.push(100 * (1 - right / told));
  }
  rmSync(home, { recursive: true });
  return {
    name: 'Words of made meetings under a wrong voice, at most',
    unit: '%',
    aim: 5,
    values: [Math.max(...values)],
  };
}
