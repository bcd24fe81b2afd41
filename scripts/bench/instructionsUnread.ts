/*
 * Counts how often a local clean-up model has not finished reading its prompt when the dictation
 * key is let go. A made model file and the matching settings are laid down before the application
 * starts. Five dictations follow, in which the log is searched at key up for the server's report.
 * Each must still bring a text, or the measurement fails.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { answerWithin } from '../../src/shared/async/answerWithin.ts';
import { delay } from '../../src/shared/async/delay.ts';
import { prepareHome } from '../../tests/desktop/orvane.ts';
import { makeLanguageModel } from '../../tests/servers/models/languageModel.ts';
import type { Figure } from './figure.ts';
import { Microphone } from './microphone.ts';
import { ANSWER, type Stage } from './stage.ts';
import { TextField } from './textField.ts';

const MODEL = 'qwen3.5-2b-q4_k_m';
const FILE = 'Qwen_Qwen3.5-2B-Q4_K_M.gguf';
const RUNS = 5;
const HOLD_MS = 1500;
const REST_MS = 1500;
const AT_LATEST_AFTER_MS = 20_000;
/** The language-model server says so when it has read a prompt. */
const HAS_READ = 'prompt eval time';

/** Clean-ups for which a local model has yet to read its instructions when the user has finished speaking. */
export async function instructionsUnread(stage: Stage): Promise<Figure> {
  const cache = join(stage.desktop.home, 'models', 'models');
  mkdirSync(cache, { recursive: true });
  writeFileSync(join(cache, FILE), makeLanguageModel(ANSWER, 16_384));
  await prepareHome(stage.desktop, {
    settings: { cleanupMode: 'local', cleanupProvider: 'qwen', cleanupModel: MODEL },
  });
  await Microphone.open(stage.desktop);
  const application = stage.start(undefined, { ORVANE_LOG_LEVEL: 'debug' });
  await application.waitFor('whisper-server started');
  await delay(REST_MS);
  const field = await TextField.open();
  let unread = 0;
  for (let run = 0; run < RUNS; run++) {
    // Only what is logged from this key down on counts, so the report of an earlier dictation
    // can't stand in for this one.
    const from = application.log.length;
    stage.dictationKey('down');
    await delay(HOLD_MS);
    // Asked for before the key goes up, so that even a quick paste is not missed.
    const pasted = field.nextPaste();
    stage.dictationKey('up');
    // Looks at the log directly after key up with no await between, so a report that arrives later
    // still counts as unread. Adds 1 or 0, which gives a total from 0 to 5.
    unread += Number(!application.log.includes(HAS_READ, from));
    if (!(await answerWithin(pasted, AT_LATEST_AFTER_MS, null)))
      throw new Error('A dictation brought no text');
    await delay(REST_MS);
  }
  field.stop();
  await application.quit();
  await prepareHome(stage.desktop, { settings: { cleanupModel: '' } });
  return { name: 'Clean-ups with unread instructions at key up', unit: 'times', aim: 0, values: [unread] };
}
