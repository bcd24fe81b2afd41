import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { delay } from '../../src/shared/async/delay.ts';
import { installSmallRecogniser } from '../servers/installSmallRecogniser.ts';
import { type Application, startApplication } from './application.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const SENTENCE = 'we will open the window and read the first page of the book';
let desktop: VirtualDesktop;
let application: Application;
let spoken: string;

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  spoken = join(desktop.home, 'spoken.wav');
  await desktop.run('flite', ['-voice', 'rms', '-t', SENTENCE, '-o', spoken]);
  const resources = join(desktop.home, 'resources');
  const models = join(desktop.home, 'models', 'whisper-models');
  await installSmallRecogniser(resources);
  mkdirSync(models, { recursive: true });
  writeFileSync(join(models, 'ggml-base.bin'), '');
  application = startApplication(desktop, ['--hidden'], {
    ORVANE_RESOURCES: resources,
    ORVANE_CACHE_ROOT: join(desktop.home, 'models'),
    DICTATION_KEY: 'F8',
  });
  await application.waitFor('Pill ready');
});
afterAll(async () => {
  await application.quit();
  await desktop.stop();
});

it('puts what the user says into the program that the user is in', async () => {
  const note = join(desktop.home, 'note.txt');
  desktop.start('sh', ['-c', 'exec zenity --entry > "$1"', 'sh', note]);
  await desktop.run('xdotool', [
    'search',
    '--sync',
    '--onlyvisible',
    '--class',
    'zenity',
    'windowactivate',
    '--sync',
  ]);
  await desktop.key('F8');
  await application.waitFor('Recording started');
  await desktop.speak(spoken);
  await delay(300);
  await desktop.key('F8');
  await application.waitFor('Paste successful');
  await delay(300);
  await desktop.key('Return');
  await expect.poll(() => readFileSync(note, 'utf8').trim().toLowerCase()).toBe(`${SENTENCE}.`);
});
