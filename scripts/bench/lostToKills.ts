import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { delay } from '../../src/shared/async/delay.ts';
import { endRunning, runningOn } from '../../tests/desktop/application.ts';
import { launchOrvane, type Orvane } from '../../tests/desktop/orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from '../../tests/desktop/virtualDesktop.ts';
import type { Figure } from './figure.ts';

const KILLS = 60;
const LONGEST_MS = 2500;
const SPEECH = 'Whatever ends this recording, all that was said until then has to be found in the history.';

/** Which processes each kill meets. Only the end of a page leaves the application running. */
const VICTIMS = [
  { ofBrowser: null, endsApplication: true },
  { ofBrowser: '^[^ ]*chromium --user-data-dir', endsApplication: true },
  { ofBrowser: '--type=renderer', endsApplication: false },
];

async function processesOf(orvane: Orvane, ofBrowser: string | null): Promise<number[]> {
  if (ofBrowser === null) return [Number(orvane.process.pid)];
  const found = await orvane.desktop.run('pgrep', ['-f', '--', `${ofBrowser}.*${orvane.userData}/browser`]);
  return found.trim().split('\n').map(Number);
}

/** The length of the recording that the history got last. None is 0. */
async function takeRecovered(orvane: Orvane): Promise<number> {
  const folder = (name: string) => readdirSync(join(orvane.userData, name));
  while (folder('unfinished-recordings').length > 0) await delay(20);
  const [file] = folder('audio');
  if (!file) return 0;
  const decode = 'ffmpeg -v quiet -i "$1" -ac 1 -ar 8000 -f u8 - | wc -c; rm "$1"';
  return (
    Number(await orvane.desktop.run('sh', ['-c', decode, 'sh', join(orvane.userData, 'audio', file)])) / 8
  );
}

/** Once its browser has gone the application starts again by itself, and another one beside it would end at once. */
async function endStartedAgain(desktop: VirtualDesktop): Promise<void> {
  while ((await runningOn(desktop)).length === 0) await delay(20);
  await endRunning(desktop);
}

async function killAgainAndAgain(desktop: VirtualDesktop): Promise<number[]> {
  const speech = join(desktop.home, 'speech.wav');
  await desktop.run('flite', ['-voice', 'rms', '-t', SPEECH, '-o', speech]);
  const launch = () => launchOrvane(desktop, { script: true });
  const lost: number[] = [];
  let orvane = await launch();
  while (lost.length < KILLS) {
    for (const { ofBrowser, endsApplication } of VICTIMS) {
      const processes = await processesOf(orvane, ofBrowser);
      const from = orvane.log.length;
      await desktop.key('F8');
      await orvane.waitFor('Recording started', from);
      const startedAt = performance.now();
      const speaking = desktop.speak(speech);
      await delay(Math.random() * LONGEST_MS);
      const recordedMs = performance.now() - startedAt;
      for (const pid of processes) process.kill(pid, 'SIGKILL');
      if (endsApplication) {
        await orvane.ended();
        if (ofBrowser !== null) await endStartedAgain(desktop);
        orvane = await launch();
      } else await orvane.waitFor('Ready for input', from);
      lost.push(Math.max(0, recordedMs - (await takeRecovered(orvane))));
      await speaking;
    }
  }
  await orvane.quit();
  return lost;
}

/** Kills the service, the browser or the page at a random moment of a dictation, and asks the history for its sound. */
export async function lostToKills(): Promise<Figure> {
  const desktop = await startVirtualDesktop({ sound: true });
  try {
    const worst = Math.max(...(await killAgainAndAgain(desktop)));
    return { name: `Sound lost to a kill, the worst of ${KILLS}`, unit: 'ms', aim: 500, values: [worst] };
  } finally {
    await desktop.stop();
  }
}
