import { answerWithin } from '../../src/shared/async/answerWithin.ts';
import { delay } from '../../src/shared/async/delay.ts';
import type { Figure } from './figure.ts';
import { Microphone } from './microphone.ts';
import { megabytesOf, withDescendants } from './processes.ts';
import type { Stage } from './stage.ts';
import { TextField } from './textField.ts';

/** By the tenth, everything has been used once. */
const [FIRST, LAST] = [10, 1000];
const SPOKEN_MS = 500;
const REST_MS = 300;
const AT_LATEST_AFTER_MS = 10_000;
const SETTLING_MS = 20_000;

/** What all processes together take more after a month's dictations than after the first few. */
export async function growthOverDictations(stage: Stage): Promise<Figure> {
  await Microphone.open(stage.desktop);
  const application = await stage.startReady({ ORVANE_LOG_LEVEL: 'debug' });
  const field = await TextField.open();
  let lost = 0;
  const after = async (dictations: number) => {
    for (let count = 0; count < dictations; count++) {
      const from = application.log.length;
      stage.dictationKey('down');
      await application.waitFor('Recording started', from);
      await delay(SPOKEN_MS);
      const pasted = field.nextPaste();
      stage.dictationKey('up');
      lost += Number((await answerWithin(pasted, AT_LATEST_AFTER_MS, null)) === null);
      await delay(REST_MS);
    }
    await delay(SETTLING_MS);
    return megabytesOf(withDescendants(application.process.pid ?? 0));
  };
  const [first, last] = [await after(FIRST), await after(LAST - FIRST)];
  field.stop();
  await application.quit();
  // The played voice pauses, and a key that is held only then brings nothing.
  if (lost > LAST / 20) throw new Error(`${lost} dictations brought no text`);
  return {
    name: `Growth from the ${FIRST}th dictation to the ${LAST}th`,
    unit: 'MB',
    aim: 150,
    values: [last - first],
  };
}
