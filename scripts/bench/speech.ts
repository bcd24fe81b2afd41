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
import { buildStage, makeSettings, type Stage } from './stage.ts';
import { TextField } from './textField.ts';

const DICTIONARY =
  'Grafana Kubernetes Kvasir Zavrel Terraform Postgres Keycloak Ansible Vitest Playwright'.split(' ');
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
  const [, ...lines] = readFileSync(join(String(realSpeech), 'sentences.tsv'), 'utf8')
    .trim()
    .split('\n');
  return lines.map((line) => {
    const [name = '', , , seconds, text = ''] = line.split('\t');
    return { file: join(String(realSpeech), 'sentences', name), seconds: Number(seconds), text };
  });
}

/** The model writes them as it likes, so they don't count, nor does what only a number in words has: "hundred and two". */
const NUMBER =
  /^(\d.*|zero|one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|\w+teen|(twen|thir|for|fif|six|seven|eigh|nine)ty|hundred|thousand|double|dollars|percent|(?:four|fif|six|seven|eigh|nine|ten|eleven|twelf)(?:teen)?th|first|second|third)$/;
/** One word written in two ways is no mistake. The model spells as Americans do. */
const OTHER_FORMS: Readonly<Record<string, string>> = {
  mister: 'mr',
  doctor: 'dr',
  neighbours: 'neighbors',
  travelled: 'traveled',
  harbour: 'harbor',
};

function wordsOf(text: string): string[] {
  const spoken = text.toLowerCase().replaceAll('’', "'");
  const words = spoken.match(/[\p{L}\p{N}]+(?:['.,]?[\p{L}\p{N}]+)*/gu) ?? [];
  const isNumber = (index: number) => NUMBER.test(words[index] ?? '');
  return words
    .filter((word, index) => {
      if (isNumber(index)) return false;
      const joinsNumbers = word === 'and' && isNumber(index - 1);
      return !(isNumber(index + 1) && (joinsNumbers || word === 'the'));
    })
    .map((word) => OTHER_FORMS[word] ?? word);
}

/** The fewest words to change, add or take away that make one text of the other. */
function wrongWords(expected: string, heard: string): number {
  const words = wordsOf(heard);
  let row = Array.from({ length: words.length + 1 }, (_, index) => index);
  for (const [line, word] of wordsOf(expected).entries()) {
    const next = [line + 1];
    for (const [column, other] of words.entries()) {
      const [above = 0, diagonal = 0, left = 0] = [row[column + 1], row[column], next[column]];
      next.push(Math.min(above + 1, left + 1, diagonal + Number(word !== other)));
    }
    row = next;
  }
  return row.at(-1) ?? 0;
}

async function wordErrors(dictation: RealDictation, clips: readonly Clip[]): Promise<Figure[]> {
  const times: number[] = [];
  let wrong = 0;
  for (const { file, text } of clips) {
    const heard = await dictation.hear(file);
    times.push(heard.ms);
    wrong += wrongWords(text, heard.text);
  }
  const spoken = clips.reduce((sum, { text }) => sum + wordsOf(text).length, 0);
  return [
    { name: `Words wrong of ${spoken}, language "auto"`, unit: 'words', aim: 70, values: [wrong] },
    { name: 'The speech server for one of these sentences', unit: 'ms', values: times },
  ];
}

async function inventedTexts(): Promise<Figure> {
  const dictation = await realDictation({ customDictionary: DICTIONARY, preferredLanguage: 'en' });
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
    const pasted = field.nextPaste();
    const releasedAt = stage.dictationKey('up');
    const paste = await answerWithin(pasted, AT_LATEST_AFTER_MS, null);
    if (!paste) throw new Error(`The dictation of ${sound} brought no text`);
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
    const pause = 0.4 + (index % 12) / 10;
    inputs.push('-i', clip?.file ?? '');
    filters.push(`[${index}]aresample=16000,apad=pad_dur=${pause}[p${index}]`);
    seconds += (clip?.seconds ?? 60) + pause;
  }
  const pieces = filters.map((_, index) => `[p${index}]`).join('');
  const filter = `${filters.join(';')};${pieces}concat=n=${filters.length}:v=0:a=1`;
  const file = join(desktop.home, `${name}.wav`);
  await desktop.run('ffmpeg', ['-v', 'error', ...inputs, '-filter_complex', filter, '-ac', '1', file]);
  return file;
}

async function onDesktop(clips: readonly Clip[]): Promise<Figure[]> {
  const stage = await buildStage();
  try {
    await makeSettings(stage);
    const application = stage.start(undefined, withRealModels(join(stage.desktop.home, 'real')));
    await application.waitFor('whisper-server started');
    await delay(1000);
    const wavs = clips.filter((_, index) => index % Math.floor(clips.length / SENTENCES) === 0);
    const sentences = await Promise.all(
      wavs.map(async ({ file }, index) => {
        const wav = join(stage.desktop.home, `sentence-${index}.wav`);
        await stage.desktop.run('ffmpeg', ['-v', 'error', '-i', file, wav]);
        return wav;
      }),
    );
    const minutes = await Promise.all(
      Array.from({ length: LONG_DICTATIONS }, (_, index) =>
        minuteOf(stage, clips.slice(index * 20), `minute-${index}`),
      ),
    );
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
    await inventedTexts(),
    await cleanupFigure(),
    ...(await wordsUnderAWrongVoice(String(realModels), String(realSpeech))),
  ];
}
