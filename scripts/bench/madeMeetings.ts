/*
 * Puts meetings together from single sentences, runs the meeting pass over their sound and counts
 * the words that land under the wrong voice. The sentences come from synthetic voices and from
 * stretches of a recorded meeting, all decoded to one sample rate so that they fit into one track.
 * Laying them out gives both the samples and a script of who spoke when. That script takes the
 * place of the recogniser and is also what the result is judged against.
 */
import { execFile } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { MeetingAudioArchive } from '../../src/service/meetings/archive/meetingAudioArchive.ts';
import { reprocessMeeting } from '../../src/service/meetings/pass/reprocessMeeting.ts';
import { FLUID_EMISSION_LAG_SECONDS, type TimedWord } from '../../src/shared/meetings/words/timedWords.ts';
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

interface Voice {
  name: string;
  sentences: ReadonlyArray<{ text: string; samples: Int16Array }>;
}

async function decode(file: string): Promise<Int16Array> {
  const format = ['-ar', String(RATE), '-ac', '1', '-f', 's16le', '-'];
  // Output beyond maxBuffer makes the call fail. 64 MiB at 48,000 bytes a second is room for about
  // 23 minutes of sound.
  const { stdout } = await execute('ffmpeg', ['-v', 'error', '-i', file, ...format], {
    encoding: 'buffer',
    maxBuffer: 64 << 20,
  });
  // A Buffer can be a slice of a larger block, and its .buffer would then be that whole block. The
  // copy has a buffer of exactly these bytes, starting at 0 as 16-bit samples need.
  return new Int16Array(Uint8Array.from(stdout).buffer);
}

/** A made voice can say anything. */
async function speak(name: string, texts: readonly string[], folder: string): Promise<Voice> {
  const file = join(folder, `${name}.wav`);
  const sentences = [];
  // One at a time, since every sentence of a voice overwrites the same file. The voice's name in
  // the path keeps voices that are made side by side apart.
  for (const text of texts) {
    await execute('flite', ['-voice', name, '-t', text, '-o', file]);
    sentences.push({ text, samples: await decode(file) });
  }
  return { name, sentences };
}

/** Cuts what one person says alone out of a recorded meeting. */
async function listen(name: string, track: string, speech: string): Promise<Voice> {
  const script: Utterance[] = JSON.parse(readFileSync(join(speech, 'meeting/words.json'), 'utf8'));
  const samples = await decode(join(speech, 'meeting', track));
  // Two utterances overlap when each begins before the other ends, so 4 to 6 s and 6 to 8 s only
  // touch and both stay.
  const alone = script.filter(
    (one) =>
      one.speaker === name &&
      !script.some((other) => other !== one && other.start < one.end && one.start < other.end),
  );
  // Times in seconds become sample positions: 2 s is sample 48,000. Each subarray is a view of the
  // whole track, not a copy.
  const sentences = alone.map(({ start, end, text }) => ({
    text,
    samples: samples.subarray(start * RATE, end * RATE),
  }));
  return { name, sentences };
}

function gatherVoices(speech: string, folder: string): Promise<Voice[]> {
  // The first row holds the headings and is dropped.
  const [, ...rows] = readFileSync(join(speech, 'sentences.tsv'), 'utf8').trim().split('\n');
  // Takes the last column and splits it after a full stop, question mark or exclamation mark,
  // which stays with its sentence. The Set drops repeated sentences.
  const texts = [
    ...new Set(
      rows.flatMap(
        (row) =>
          row
            .split('\t')
            .at(-1)
            ?.split(/(?<=[.?!]) /) ?? [],
      ),
    ),
  ];
  // Deals the sentences out in turn: slt gets 0, 4, 8 and so on, rms 1, 5, 9. No two made voices
  // share a sentence.
  const made = ['slt', 'rms', 'awb', 'kal'].map((name, place) =>
    speak(name, texts.filter((_, index) => index % 4 === place).slice(0, SENTENCES_OF_A_VOICE), folder),
  );
  // The order decides who attends, as a meeting takes its people from the front: two are slt and
  // rms, and only the meeting of six has the recorded voices.
  return Promise.all([
    ...made,
    listen('joe', 'microphone.flac', speech),
    listen('jm_kumo', 'others.flac', speech),
  ]);
}

/** The same meeting each time. */
function numbersFrom(seed: number): () => number {
  // The seed must not be 0, or the state would stay 0 for good. The products stay far below 2^53,
  // so the arithmetic is exact, and the results lie strictly between 0 and 1.
  let state = seed;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

/** People who take turns with short pauses, and now and then begin before another has ended. */
function makeMeeting(voices: readonly Voice[], minutes: number) {
  // Two people for 5 minutes give the seed 2005, so each kind of meeting has a sequence of its
  // own.
  const random = numbersFrom(voices.length * 1000 + minutes);
  const samples = new Int16Array(minutes * 60 * RATE);
  const script: Utterance[] = [];
  let last: Voice | undefined;
  for (let at = RATE; ; ) {
    // Whoever spoke last is left out, so nobody takes two turns in a row.
    const others = voices.filter((voice) => voice !== last);
    const voice = others[Math.floor(random() * others.length)];
    const sentence = voice?.sentences[Math.floor(random() * voice.sentences.length)];
    if (!voice || !sentence || at + sentence.samples.length > samples.length) return { samples, script };
    // Halving both sides keeps an overlap within 16 bits: 1000 under 3000 becomes 2000. Over
    // silence a sentence is simply half as loud.
    for (const [index, value] of sentence.samples.entries())
      samples[at + index] = (samples[at + index] ?? 0) / 2 + value / 2;
    const [start, end] = [at / RATE, (at + sentence.samples.length) / RATE];
    script.push({ start, end, speaker: voice.name, text: sentence.text });
    last = voice;
    // The gap runs from -0.2 to 1.2 s. A random 0.5 gives a pause of 0.5 s, and anything below 1/7
    // starts the next sentence before this one has ended.
    at += sentence.samples.length + Math.round((random() * 1.4 - 0.2) * RATE);
  }
}

/** The words as a recogniser would time them that makes no mistakes: here only the voices count. */
const wordsOf = (script: readonly Utterance[]): TimedWord[] =>
  script
    .flatMap(({ start, end, text }) => {
      const words = text.split(' ');
      // Every word of a sentence gets an equal share: four words from 10 to 12 s take 0.5 s each,
      // all moved later by the lag.
      const length = (end - start) / words.length;
      const first = start + FLUID_EMISSION_LAG_SECONDS;
      return words.map((word, index) => ({
        word,
        start: first + index * length,
        end: first + (index + 1) * length,
      }));
    })
    .sort((one, other) => one.start - other.start);

/** How many of the words a pass over each of these meetings gives to somebody else than who said them. */
export async function wordsUnderAWrongVoice(models: string, speech: string): Promise<Figure[]> {
  const home = mkdtempSync(join(tmpdir(), 'orvane-meetings-'));
  const [pass, voices] = [await realPass(models, home), await gatherVoices(speech, home)];
  const archive = new MeetingAudioArchive({ root: home });
  const figures: Figure[] = [];
  for (const [index, { people, minutes }] of MEETINGS.entries()) {
    const { samples, script } = makeMeeting(voices.slice(0, people), minutes);
    const pcmPath = join(home, 'call.pcm');
    writeFileSync(pcmPath, samples);
    const meta = await archive.archive(index + 1, { system: { pcmPath, startedAt: START, gaps: [] } });
    // Comes after the spread below, so it replaces the pass's own transcribe and recognition
    // errors cannot blur the count.
    const transcribe = async () => ({ words: wordsOf(script) });
    const result = meta && (await reprocessMeeting(meta, { ...pass, transcribe }));
    const { told, right } = wordsUnderTheirVoice(result, script);
    // 950 right out of 1,000 told gives 5 %.
    figures.push({
      name: `Under a wrong voice: ${people} people, ${minutes} minutes`,
      unit: '%',
      aim: 5,
      values: [100 * (1 - right / told)],
    });
  }
  rmSync(home, { recursive: true });
  return figures;
}
