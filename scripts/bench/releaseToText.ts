import { answerWithin } from '../../src/shared/async/answerWithin.ts';
import { delay } from '../../src/shared/async/delay.ts';
import type { Figure } from './figure.ts';
import { quietMoment } from './quietMoment.ts';
import { ANSWER, SERVER_MS, type Stage } from './stage.ts';
import { TextField } from './textField.ts';

const RUNS = 11;
const HOLD_MS = 1500;
const AT_LATEST_AFTER_MS = 5000;
/** By then the user's own clipboard is back, and the next dictation may begin. */
const REST_MS = 1500;

/** Until another program has the text, without the speech server's own time. */
export async function releaseToText(stage: Stage, expected = ANSWER): Promise<Figure> {
  const field = await TextField.open();
  const values: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    await quietMoment();
    stage.dictationKey('down');
    await delay(HOLD_MS);
    const pasted = field.nextPaste();
    const releasedAt = stage.dictationKey('up');
    const paste = await answerWithin(pasted, AT_LATEST_AFTER_MS, null);
    if (paste?.text.trim() !== expected) throw new Error(`The dictation brought ${paste?.text ?? 'no text'}`);
    values.push(paste.at - releasedAt - SERVER_MS);
    await delay(REST_MS);
  }
  field.stop();
  return { name: 'Dictation key up to the text in another program', unit: 'ms', aim: 150, values };
}
