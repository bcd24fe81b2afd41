import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { installTestModel, OFFLINE } from '../../src/service/speech/testing/sherpaTestBed.ts';
import { delay } from '../../src/shared/async/delay.ts';
import { createShell } from '../../src/shell/chromium/createShell.ts';
import { installSmallRecogniser } from '../servers/installSmallRecogniser.ts';
import { type Application, startApplication } from './application.ts';
import { openTextField } from './openTextField.ts';
import { prepareHome } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const SENTENCE = 'we will open the window and read the first page of the book';
let desktop: VirtualDesktop;
let application: Application | undefined;

/** Leaves settings where the application's pages find them. */
async function storeSettings(settings: Record<string, string>): Promise<void> {
  desktop.enter();
  const shell = await createShell(
    {
      userData: join(desktop.home, '.config/Orvane'),
      origin: 'https://app.orvane.localhost',
      serve: () => ({ status: 200, headers: { 'Content-Type': 'text/html' }, body: '' }),
    },
    [],
  );
  const page = await shell?.open({ path: '/' });
  await new Promise((resolve) => page?.once('loaded', () => resolve(undefined)));
  await page?.evaluate(`Object.assign(localStorage, ${JSON.stringify(settings)}) && null`);
  await shell?.quit();
}

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  await prepareHome(desktop);
  await installSmallRecogniser(join(desktop.home, 'resources'));
  installTestModel(OFFLINE, join(desktop.home, 'models'));
  await storeSettings({ localTranscriptionProvider: 'nvidia', parakeetModel: OFFLINE });
});
afterAll(async () => {
  await application?.quit();
  await desktop.stop();
});

it('puts what a Parakeet model hears into the program that the user is in', async () => {
  const spoken = join(desktop.home, 'spoken.wav');
  await desktop.run('flite', ['-voice', 'rms', '-t', SENTENCE, '-o', spoken]);
  application = startApplication(desktop, ['--hidden'], {
    ORVANE_RESOURCES: join(desktop.home, 'resources'),
    ORVANE_CACHE_ROOT: join(desktop.home, 'models'),
    DICTATION_KEY: 'F8',
  });
  await application.waitFor('Pill ready');
  const closeField = await openTextField(desktop);

  await desktop.key('F8');
  await application.waitFor('Recording started');
  await desktop.speak(spoken);
  await delay(300);
  await desktop.key('F8');
  await application.waitFor('Paste successful');
  expect((await closeField()).toLowerCase()).toBe(`${SENTENCE}.`);
  expect(application.log).toContain('parakeet-ws server started successfully');
});
