import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { delay } from '../../src/shared/async/delay.ts';
import { installSmallRecogniser } from '../servers/installSmallRecogniser.ts';
import { type Application, startApplication } from './application.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const SENTENCE = 'we will open the window and read the first page of the book';
let desktop: VirtualDesktop;
let application: Application;
let spoken: string;

const start = () =>
  startApplication(desktop, ['--hidden'], {
    ORVANE_RESOURCES: join(desktop.home, 'resources'),
    ORVANE_CACHE_ROOT: join(desktop.home, 'models'),
    DICTATION_KEY: 'F8',
  });

async function dictate(): Promise<void> {
  await desktop.key('F8');
  await application.waitFor('Recording started');
  await desktop.speak(spoken);
  await delay(300);
  await desktop.key('F8');
}

function ask(sql: string): unknown[] {
  const database = new Database(join(desktop.env.XDG_CONFIG_HOME ?? '', 'Orvane', 'transcriptions.db'));
  const rows = database.prepare(sql).all();
  database.close();
  return rows;
}
const history = () => ask('SELECT status, has_audio FROM transcriptions ORDER BY id');

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  spoken = join(desktop.home, 'spoken.wav');
  await desktop.run('flite', ['-voice', 'rms', '-t', SENTENCE, '-o', spoken]);
  const models = join(desktop.home, 'models', 'whisper-models');
  await installSmallRecogniser(join(desktop.home, 'resources'));
  mkdirSync(models, { recursive: true });
  writeFileSync(join(models, 'ggml-base.bin'), '');
  application = start();
  await application.waitFor('Pill ready');
});
afterAll(async () => {
  await application.quit();
  await desktop.stop();
});

it('puts what the user says into the program that he is in, and learns a word that he corrects there', async () => {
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
  await dictate();
  await application.waitFor('Paste successful');
  await delay(1000); // until the field is watched
  for (const key of ['BackSpace', 'BackSpace', 's']) await desktop.key(key);
  const learned = () => ask("SELECT word FROM custom_dictionary WHERE source = 'learned'");
  await expect.poll(learned, { timeout: 5000 }).toEqual([{ word: 'books' }]);
  await desktop.key('Return');
  await expect.poll(() => readFileSync(note, 'utf8').trim().toLowerCase()).toBe(`${SENTENCE}s`);
  await expect.poll(history).toEqual([{ status: 'completed', has_audio: 1 }]);
});

it('finds a recording in the history that was being transcribed when the service was killed', async () => {
  await application.quit();
  application = start();
  await application.waitFor('Pill ready');
  await delay(500); // until the hotkey is bound
  await dictate();
  await application.waitFor('Recording stopped');
  await delay(200);
  application.process.kill('SIGKILL');
  await application.ended();

  application = start();
  await application.waitFor('Brought back a recording');
  expect(history()).toEqual([
    { status: 'completed', has_audio: 1 },
    { status: 'failed', has_audio: 1 },
  ]);
});
