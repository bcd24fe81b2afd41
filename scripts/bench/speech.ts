/*
 * Measures dictation with real models: wrong words, texts that come out of mere sounds, and the
 * wait from the key to the pasted text. Recorded clips are either given straight to a dictation or
 * played on a virtual desktop while its dictation key is held down. The parts run one after
 * another, and those that need a desktop build their own and stop it even after a failure, so none
 * of them competes with another for the machine.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { answerWithin } from '../../src/shared/async/answerWithin.ts';
import { delay } from '../../src/shared/async/delay.ts';
import { realModels, realSpeech } from '../../tests/realModels.ts';
import { type RealDictation, realDictation, withRealModels } from '../../tests/servers/realDictation.ts';
import type { Figure } from './figure.ts';
import { instructionsUnread } from './instructionsUnread.ts';
import { wordsUnderAWrongVoice } from './madeMeetings.ts';
import { quietMoment } from './quietMoment.ts';
import { shortDictationFigures, TAUGHT_WORDS } from './shortDictations.ts';
import { buildStage, makeSettings, type Stage } from './stage.ts';
import { TextField } from './textField.ts';
import { wordsOf, wrongWords } from './wrongWords.ts';

const SENTENCES = 9;
const LONG_DICTATIONS = 3;
const AT_LATEST_AFTER_MS = 30_000;
/** By then the user's own clipboard is back, and the next dictation may begin. */
const REST_MS = 1500;

interface Clip {
  file: string;
  seconds: number;
  text: string;
}

/** Single dictations with their words, read aloud by people and by made voices. */
function readClips(): Clip[] {
  // The first line holds the headings and is dropped. Of the columns after the name, two are
  // passed over before the seconds and the text.
  const [, ...lines] = readFileSync(join(String(realSpeech), 'sentences.tsv'), 'utf8')
    .trim()
    .split('\n');
  return lines.map((line) => {
    const [name = '', , , seconds, text = ''] = line.split('\t');
    return { file: join(String(realSpeech), 'sentences', name), seconds: Number(seconds), text };
  });
}

async function wordErrors(dictation: RealDictation, clips: readonly Clip[]): Promise<Figure[]> {
  const times: number[] = [];
  let wrong = 0;
  for (const { file, text } of clips) {
    const heard = await dictation.hear(file);
    times.push(heard.ms);
    // Added up over all clips, so a long sentence weighs more than a short one. The aim is a
    // number of words too, not a percentage.
    wrong += wrongWords(text, heard.text);
  }
  const spoken = clips.reduce((sum, { text }) => sum + wordsOf(text).length, 0);
  return [
    { name: `Words wrong of ${spoken}, language "auto"`, unit: 'words', aim: 70, values: [wrong] },
    { name: 'The speech server for one of these sentences', unit: 'ms', values: times },
  ];
}

async function inventedTexts(): Promise<Figure> {
  const dictation = await realDictation({ customDictionary: TAUGHT_WORDS, preferredLanguage: 'en' });
  const folder = join(String(realSpeech), 'sounds');
  let texts = 0;
  for (const name of readdirSync(folder))
    texts += Number((await dictation.hear(join(folder, name))).text !== '');
  await dictation.stop();
  return { name: 'Sounds without speech that bring a text', unit: 'texts', aim: 0, values: [texts] };
}

/** From the key that goes up at the end of the last word until another program has the text. */
async function releaseToSpokenText(stage: Stage, sounds: readonly string[]): Promise<number[]> {
  const field = await TextField.open();
  const values: number[] = [];
  for (const sound of sounds) {
    await quietMoment();
    stage.dictationKey('down');
    await delay(300);
    await stage.desktop.speak(sound);
    // Asked for before the key goes up, so that somebody is already waiting when the text comes.
    const pasted = field.nextPaste();
    const releasedAt = stage.dictationKey('up');
    const paste = await answerWithin(pasted, AT_LATEST_AFTER_MS, null);
    if (!paste) throw new Error(`The dictation of ${sound} brought no text`);
    // The time that the speech model needs stays in, as the user waits for it as well.
    values.push(paste.at - releasedAt);
    await delay(REST_MS);
  }
  field.stop();
  return values;
}

/** Sentences with pauses of 0.4 to 1.5 seconds between them, until a minute is full. */
async function minuteOf({ desktop }: Stage, clips: readonly Clip[], name: string): Promise<string> {
  const [inputs, filters]: [string[], string[]] = [[], []];
  for (let [index, seconds] = [0, 0]; seconds < 60; index++) {
    const clip = clips[index % clips.length];
    // Grows by a tenth of a second with each clip, from 0.4 for the first to 1.5 for the twelfth,
    // and then starts again.
    const pause = 0.4 + (index % 12) / 10;
    inputs.push('-i', clip?.file ?? '');
    filters.push(`[${index}]aresample=16000,apad=pad_dur=${pause}[p${index}]`);
    // A missing clip counts as a full minute, so an empty list ends the loop after one round and
    // not never. The last clip is kept whole, which makes most files somewhat longer than a
    // minute.
    seconds += (clip?.seconds ?? 60) + pause;
  }
  const pieces = filters.map((_, index) => `[p${index}]`).join('');
  // Two clips give
  // "[0]aresample=16000,apad=pad_dur=0.4[p0];[1]aresample=16000,apad=pad_dur=0.5[p1];[p0][p1]concat=n=2:v=0:a=1".
  // The clips are brought to one sample rate first, because concat needs inputs that are alike.
  const filter = `${filters.join(';')};${pieces}concat=n=${filters.length}:v=0:a=1`;
  const file = join(desktop.home, `${name}.wav`);
  await desktop.run('ffmpeg', ['-v', 'error', ...inputs, '-filter_complex', filter, '-ac', '1', file]);
  return file;
}

async function onDesktop(clips: readonly Clip[]): Promise<Figure[]> {
  const stage = await buildStage();
  try {
    // Settings are strings, hence the JSON. They have to be stored before the start below, and
    // this call runs the application once itself and quits it again.
    await makeSettings(stage, undefined, { customDictionary: JSON.stringify(TAUGHT_WORDS) });
    const application = stage.start(undefined, withRealModels(join(stage.desktop.home, 'real')));
    await application.waitFor('whisper-server started');
    await delay(1000);
    // Picks clips from the whole list at even steps. Of 100 clips the step is 11, which gives 0,
    // 11 and so on to 99, ten in all, so there can be more than SENTENCES. With fewer than nine
    // clips the step is 0 and none is picked.
    const wavs = clips.filter((_, index) => index % Math.floor(clips.length / SENTENCES) === 0);
    const sentences = await Promise.all(
      wavs.map(async ({ file }, index) => {
        const wav = join(stage.desktop.home, `sentence-${index}.wav`);
        await stage.desktop.run('ffmpeg', ['-v', 'error', '-i', file, wav]);
        return wav;
      }),
    );
    // The minutes begin at clips 0, 20 and 40 so that they differ, which takes a list of more than
    // 40.
    const minutes = await Promise.all(
      Array.from({ length: LONG_DICTATIONS }, (_, index) =>
        minuteOf(stage, clips.slice(index * 20), `minute-${index}`),
      ),
    );
    // The awaits within the list run in turn. Side by side, both would press the same key of the
    // same desktop.
    const [afterSentence, afterMinute] = [
      await releaseToSpokenText(stage, sentences),
      await releaseToSpokenText(stage, minutes),
    ];
    await application.quit();
    return [
      { name: 'Key up to the text of a sentence, "auto"', unit: 'ms', aim: 400, values: afterSentence },
      { name: 'The same after a minute of speech', unit: 'ms', aim: 1000, values: afterMinute },
    ];
  } finally {
    await stage.stop();
  }
}

/** With a local model for the clean-up, of which only its instructions count here. */
async function cleanupFigure(): Promise<Figure> {
  const stage = await buildStage();
  try {
    await makeSettings(stage);
    return await instructionsUnread(stage);
  } finally {
    await stage.stop();
  }
}

/** What a user waits for and gets from the real models. */
export async function speechFigures(): Promise<Figure[]> {
  const clips = readClips();
  const dictation = await realDictation();
  const errors = await wordErrors(dictation, clips);
  await dictation.stop();
  return [
    ...(await onDesktop(clips)),
    ...errors,
    ...(await shortDictationFigures()),
    await inventedTexts(),
    await cleanupFigure(),
    ...(await wordsUnderAWrongVoice(String(realModels), String(realSpeech))),
  ];
}
