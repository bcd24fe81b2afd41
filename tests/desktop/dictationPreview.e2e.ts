/*
 * Checks that words of a dictation reach the pill while it is still being spoken, with a local
 * model that works piece by piece and with one that works as a stream. The preparation makes a
 * desktop, a recogniser and one spoken sentence; each case then installs its model and launches an
 * application of its own, which it quits even when a check fails.
 */
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { installTestModel, OFFLINE, ONLINE } from '../../src/service/speech/testing/sherpaTestBed.ts';
import { installSmallRecogniser } from '../servers/installSmallRecogniser.ts';
import { openTextField } from './openTextField.ts';
import { launchOrvane } from './orvane.ts';
import { untilTrue } from './untilTrue.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const SENTENCE = 'we will open the window and read the first page of the book';
let desktop: VirtualDesktop;
const inHome = (name: string) => join(desktop.home, name);

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  await installSmallRecogniser(inHome('resources'));
  await desktop.run('flite', ['-voice', 'rms', '-t', SENTENCE, '-o', inHome('spoken.wav')]);
});
afterAll(() => desktop?.stop());

it.each([
  ['piece by piece', OFFLINE, 'onPreviewAppend'],
  ['as a stream', ONLINE, 'onPreviewText'],
])(
  'gives the pill the words of a local dictation while it is spoken, %s',
  async (_how, parakeetModel, push) => {
    installTestModel(parakeetModel, inHome('models'));
    const orvane = await launchOrvane(desktop, {
      env: { ORVANE_RESOURCES: inHome('resources'), ORVANE_CACHE_ROOT: inHome('models') },
      settings: {
        localTranscriptionProvider: 'nvidia',
        parakeetModel,
        showTranscriptionPreview: true,
        useCleanupModel: false,
      },
    });
    try {
      const pill = await orvane.window('pill');
      await orvane.waitFor('Pill ready');
      // Has to be in place before F8, so that no piece is missed. The script is a text because the
      // name of the bridge's method differs between the cases.
      await pill.evaluate(`globalThis.shown = ''; orvane.${push}((text) => { shown += text })`);
      const closeField = await openTextField(desktop);
      await desktop.key('F8');
      await orvane.waitFor('Recording started');
      await desktop.speak(inHome('spoken.wav'));
      // Comes before the second F8, so the words must arrive while the recording is still running.
      await untilTrue(pill, "shown !== ''");
      await desktop.key('F8');
      await orvane.waitFor('Paste successful');
      expect((await closeField()).toLowerCase()).toContain('open the window');
    } finally {
      await orvane.quit();
    }
  },
);
