import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { installTestModel, OFFLINE } from '../../src/service/speech/testing/sherpaTestBed.ts';
import { installSmallRecogniser } from '../servers/installSmallRecogniser.ts';
import { openTextField } from './openTextField.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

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
    env: { ORVANE_RESOURCES: inHome('resources'), ORVANE_CACHE_ROOT: inHome('models') },
    settings: { localTranscriptionProvider: 'nvidia', parakeetModel: OFFLINE },
  });
});
afterAll(async () => {
  await orvane?.quit();
  await desktop?.stop();
});

it('puts what a Parakeet model hears into the program that the user is in', async () => {
  const closeField = await openTextField(desktop);
  await orvane.waitFor('Paste successful', await orvane.say(inHome('spoken.wav')));
  expect((await closeField()).toLowerCase()).toBe(`${SENTENCE}.`);
  expect(orvane.log).toContain('parakeet-ws server started successfully');
});
