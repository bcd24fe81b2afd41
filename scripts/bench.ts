// Measures what a user feels of the built application. Takes some minutes and a machine with little else to do.
// `npm run bench -- start panel` measures only these groups.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { realSpeech } from '../tests/realModels.ts';
import { atRest } from './bench/atRest.ts';
import { clickToSound } from './bench/clickToSound.ts';
import { controlPanelFigures } from './bench/controlPanel.ts';
import { growthOverDictations } from './bench/dictationGrowth.ts';
import { type Figure, heading, lineOf } from './bench/figure.ts';
import { fiveYearsFigures } from './bench/fiveYears.ts';
import { inAndOutFigures } from './bench/inAndOut.ts';
import { insightsFigures } from './bench/insights.ts';
import { keyProxy } from './bench/keyProxy.ts';
import { longTranscriptFigures } from './bench/longTranscript.ts';
import { lostToKills } from './bench/lostToKills.ts';
import { growthOverAnHour, loadWhileRecording } from './bench/meetingCost.ts';
import { Microphone } from './bench/microphone.ts';
import { pressToSound } from './bench/pressToSound.ts';
import { releaseToCleanedText } from './bench/releaseToCleanedText.ts';
import { releaseToText } from './bench/releaseToText.ts';
import { searchByMeaning } from './bench/searchByMeaning.ts';
import { speechFigures } from './bench/speech.ts';
import { buildStage, makeSettings, type Stage } from './bench/stage.ts';
import { startToPill } from './bench/startToPill.ts';
import { fillDatabase, storageFigures } from './bench/storage.ts';
import { syncFigures } from './bench/sync.ts';

const print = (...figures: Figure[]) => console.log(figures.map(lineOf).join('\n'));

/**
 * Turns a measurement into a group that builds its own stage only when it is run, so listing it in
 * GROUPS starts nothing.
 */
const onStage = (measure: (stage: Stage) => Promise<void>) => async () => {
  const stage = await buildStage();
  try {
    // Inside the try, so that the stage is stopped even if the settings can't be made.
    await makeSettings(stage);
    await measure(stage);
  } finally {
    await stage.stop();
  }
};

/**
 * The keys are the names accepted on the command line. Groups run in the order written here,
 * whatever the order of the arguments.
 */
const GROUPS: Record<string, () => Promise<void>> = {
  async storage() {
    const userData = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
    // The arguments are worked out from left to right, so the database is filled before the other
    // two measure on the same folder. Nothing is printed until all three are done.
    print(await fillDatabase(userData), ...(await storageFigures(userData)), await searchByMeaning(userData));
    rmSync(userData, { recursive: true });
  },
  start: onStage(async (stage) => print(...(await startToPill(stage)))),
  dictation: onStage(async (stage) => {
    print(...(await pressToSound(stage, await Microphone.open(stage.desktop))));
    // One running application serves both this measurement and the one at rest. The latter comes
    // second, because its settling time also covers what dictations leave behind.
    const application = await stage.startReady();
    print(await releaseToText(stage));
    print(...(await atRest(application)));
    // What follows gets only the stage, so this application is ended first and does not run beside
    // it.
    await application.quit();
    print(await releaseToCleanedText(stage));
    print(await keyProxy(stage.desktop));
  }),
  kills: async () => print(await lostToKills()),
  panel: async () => print(...(await controlPanelFigures())),
  years: async () => print(...(await fiveYearsFigures())),
  recording: async () => print(...(await loadWhileRecording()), ...(await growthOverAnHour())),
  transcript: onStage(async ({ desktop }) =>
    print(await clickToSound(desktop), ...(await longTranscriptFigures())),
  ),
  io: async () => print(...(await inAndOutFigures())),
  sync: async () => print(...(await syncFigures())),
  insights: async () => print(...(await insightsFigures())),
  /** Takes half an hour, so it runs only when it is asked for. */
  month: onStage(async (stage) => print(await growthOverDictations(stage))),
  async speech() {
    // Returns instead of throwing, so a run of all groups still counts as a success on a machine
    // without the material.
    if (!realSpeech) {
      console.log('No speech figures: ORVANE_TEST_MATERIAL names no real models and speech');
      return;
    }
    // An older speech server may be several times slower, and without the other one nothing reads a clean-up's instructions
    for (const server of ['Whisper', 'Llama'])
      execFileSync(`scripts/build${server}Server.sh`, { stdio: 'inherit' });
    print(...(await speechFigures()));
  },
};

const chosen = process.argv.slice(2);
/**
 * Looks at own keys only, so an inherited name such as "toString" is refused too. The check comes
 * before the heading and the first group: a slip in the last name costs no minutes of measuring.
 */
const unknown = chosen.find((name) => !Object.hasOwn(GROUPS, name));
if (unknown) throw new Error(`No group "${unknown}". There are: ${Object.keys(GROUPS).join(', ')}`);
console.log(heading);
for (const [name, measure] of Object.entries(GROUPS)) {
  // Without names everything but `month` runs, and `-- month` runs that alone. A name given twice
  // still runs its group once. Each group is awaited, so no two compete for the processor.
  if (chosen.includes(name) || (chosen.length === 0 && name !== 'month')) await measure();
}
