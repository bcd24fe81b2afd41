/*
 * Speaks a synthesised sentence into the microphone of a virtual desktop and expects it,
 * transcribed by a local speech server, in the text field of another program. The desktop, the
 * application and the sound file are made once and shared, so the later cases also need the
 * application to get over a server that was frozen or killed before.
 */
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { installTestModel, OFFLINE } from '../../src/service/speech/testing/sherpaTestBed.ts';
import { delay } from '../../src/shared/async/delay.ts';
import { installSmallRecogniser } from '../servers/installSmallRecogniser.ts';
import { openTextField } from './openTextField.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

/**
 * The field is compared in lower case and with a full stop added, so the sentence itself has
 * neither capitals nor punctuation.
 */
const SENTENCE = 'we will open the window and read the first page of the book';
let desktop: VirtualDesktop;
let orvane: Orvane;
const inHome = (name: string) => join(desktop.home, name);

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  await installSmallRecogniser(inHome('resources'));
  installTestModel(OFFLINE, inHome('models'));
  await desktop.run('flite', ['-voice', 'rms', '-t', SENTENCE, '-o', inHome('spoken.wav')]);
  orvane = await launchOrvane(desktop, {
    env: {
      ORVANE_RESOURCES: inHome('resources'),
      ORVANE_CACHE_ROOT: inHome('models'),
      // Each recording is listened to for long enough to end the server in the middle of it
      SMALL_RECOGNISER_DELAY_MS: '1000',
      ORVANE_LOG_LEVEL: 'debug',
    },
    settings: { localTranscriptionProvider: 'nvidia', parakeetModel: OFFLINE },
  });
});
afterAll(async () => {
  await orvane?.quit();
  await desktop?.stop();
});

it('puts what a Parakeet model hears into the program that the user is in', async () => {
  const closeField = await openTextField(desktop);
  // The inner `say` runs first. Its answer is a position in the log, so an older "Paste
  // successful" does not count.
  await orvane.waitFor('Paste successful', await orvane.say(inHome('spoken.wav')));
  expect((await closeField()).toLowerCase()).toBe(`${SENTENCE}.`);
  expect(orvane.log).toContain('parakeet-ws server started successfully');
});

/**
 * `-P` keeps to children of this application, and `-f` looks for the name in the whole command
 * line.
 */
const signalServer = (signal: string) =>
  desktop.run('pkill', [signal, '-P', String(orvane.process.pid), '-f', 'sherpa-onnx-ws']);

it.each([
  ['has been frozen', '-STOP', 'before'],
  ['dies while it listens', '-KILL', 'after'],
])('writes down a sentence although the speech server %s', async (_trouble, signal, time) => {
  const closeField = await openTextField(desktop);
  // A stopped process still exists but answers nothing, so the dictation meets a server that only
  // seems to run.
  if (time === 'before') await signalServer(signal);
  const from = await orvane.say(inHome('spoken.wav'));
  if (time === 'after') {
    await orvane.waitFor('Parakeet transcription', from);
    // 200 ms fall well within the 1000 ms for which the recogniser is slowed down, so the kill
    // hits a transcription under way.
    await delay(200);
    await signalServer(signal);
  }
  await orvane.waitFor('parakeet-ws was lost during transcription', from);
  await orvane.waitFor('Paste successful', from);
  expect((await closeField()).toLowerCase()).toBe(`${SENTENCE}.`);
});
