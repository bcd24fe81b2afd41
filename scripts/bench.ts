// Measures what a user feels of the built application. Takes some minutes and a machine with little else to do.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { atRest } from './bench/atRest.ts';
import { clickToSound } from './bench/clickToSound.ts';
import { controlPanelFigures } from './bench/controlPanel.ts';
import { type Figure, heading, lineOf } from './bench/figure.ts';
import { inAndOutFigures } from './bench/inAndOut.ts';
import { keyProxy } from './bench/keyProxy.ts';
import { longTranscriptFigures } from './bench/longTranscript.ts';
import { growthOverAnHour, loadWhileRecording } from './bench/meetingCost.ts';
import { Microphone } from './bench/microphone.ts';
import { pressToSound } from './bench/pressToSound.ts';
import { releaseToCleanedText } from './bench/releaseToCleanedText.ts';
import { releaseToText } from './bench/releaseToText.ts';
import { searchByMeaning } from './bench/searchByMeaning.ts';
import { buildStage, makeSettings } from './bench/stage.ts';
import { startToPill } from './bench/startToPill.ts';
import { fillDatabase, storageFigures } from './bench/storage.ts';
import { syncFigures } from './bench/sync.ts';

const print = (...figures: Figure[]) => console.log(figures.map(lineOf).join('\n'));

console.log(heading);
const userData = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
fillDatabase(userData);
print(...storageFigures(userData), await searchByMeaning(userData));
rmSync(userData, { recursive: true });

const stage = await buildStage();
try {
  await makeSettings(stage);
  print(...(await startToPill(stage)));
  const microphone = await Microphone.open(stage.desktop);
  print(...(await pressToSound(stage, microphone)));
  const application = await stage.startReady();
  print(await releaseToText(stage));
  print(...(await atRest(application)));
  await application.quit();
  print(await releaseToCleanedText(stage));
  print(await keyProxy(stage.desktop));
  print(await clickToSound(stage.desktop));
  print(await loadWhileRecording(), ...(await growthOverAnHour()));
} finally {
  await stage.stop();
}
print(...(await controlPanelFigures()));
print(...(await longTranscriptFigures()));
print(...(await inAndOutFigures()));
print(...(await syncFigures()));
