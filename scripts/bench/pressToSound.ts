/*
 * Measures how much speech is missing from the start of a dictation. Each start of the application
 * gives one value for its first dictation and three for later ones, kept apart as two figures. A
 * dictation is recognised by the new file it leaves, which is decoded and then found again in the
 * speech that the microphone has been collecting, so the microphone has to be open throughout.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { delay } from '../../src/shared/async/delay.ts';
import type { Figure } from './figure.ts';
import { decode, type Microphone } from './microphone.ts';
import { quietMoment } from './quietMoment.ts';
import type { Stage } from './stage.ts';

const STARTS = 5;
const LATER_DICTATIONS = 3;
const HOLD_MS = 1200;
const REST_MS = 1500;
/** Sound from just before the press is on its way still when the recording begins. */
const EARLIER_MS = 200;

/** How much is lost of what is said from the press of the key on. */
async function lostSpeech({ desktop, dictationKey }: Stage, microphone: Microphone): Promise<number> {
  const folder = join(desktop.env.XDG_CONFIG_HOME ?? '', 'Orvane', 'audio');
  // Listed before the press, so that the new recording can be told from the older ones.
  const before = await readdir(folder);
  await quietMoment();
  const pressedAt = dictationKey('down');
  await delay(HOLD_MS);
  dictationKey('up');
  await delay(REST_MS);
  const name = (await readdir(folder)).find((file) => file.endsWith('.webm') && !before.includes(file));
  if (!name) throw new Error('The dictation left no recording');
  const recording = await decode(desktop, join(folder, name));
  // For a press at 10,000 ms the search covers starts from 9,800 to 10,800. A recording that
  // begins at 10,120 has lost 120 ms, and one that holds sound from before the press gives a
  // negative value.
  return microphone.startOf(recording, pressedAt - EARLIER_MS) - pressedAt;
}

export async function pressToSound(stage: Stage, microphone: Microphone): Promise<Figure[]> {
  const first: number[] = [];
  const later: number[] = [];
  for (let start = 0; start < STARTS; start++) {
    const application = await stage.startReady();
    first.push(await lostSpeech(stage, microphone));
    for (let run = 0; run < LATER_DICTATIONS; run++) later.push(await lostSpeech(stage, microphone));
    await application.quit();
  }
  return [
    { name: 'Dictation key down to the first recorded sound', unit: 'ms', aim: 150, values: first },
    { name: 'The same for later dictations', unit: 'ms', aim: 30, values: later },
  ];
}
