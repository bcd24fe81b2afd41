/*
 * Runs the service and its browser shell from within the test process on a virtual desktop, fills
 * the home with data and has the application erase it. The requests go through the bridge of the
 * pill's page, as they would from the interface, and the disk is then compared with two lists of
 * paths. The tests depend on their order, because the second expects the first to have cleared
 * everything that it doesn't put back itself.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { EnvironmentManager } from '../../src/service/core/environment/environmentManager.ts';
import { keychainItem } from '../../src/service/core/secrets/keychain.ts';
import { SecretCrypto } from '../../src/service/core/secrets/secretCrypto.ts';
import { prepareBackground } from '../../src/service/main/background.ts';
import { pageFiles } from '../../src/service/main/pageFiles.ts';
import { PageRoutes } from '../../src/service/main/pageRoutes.ts';
import { startApp } from '../../src/service/main/startApp.ts';
import { Scope } from '../../src/shared/async/scope.ts';
import type { Bridge } from '../../src/shared/bridge/index.ts';
import { silentLogger as logger } from '../../src/shared/logger.ts';
import { createShell } from '../../src/shell/chromium/createShell.ts';
import type { Shell } from '../../src/shell/index.ts';
import { storeForPages } from './pageStorage.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const DATA = '.config/Orvane';
const ERASED = [
  `${DATA}/transcriptions.db`,
  `${DATA}/unwritten-notes.json`,
  `${DATA}/unstored-messages.json`,
  `${DATA}/unfinished-uploads.json`,
  `${DATA}/.env`,
  `${DATA}/audio`,
  `${DATA}/meeting-audio/1/microphone.webm`,
  `${DATA}/auth-token.bin`,
  `${DATA}/bin/whisper-server-cuda`,
  '.cache/orvane/whisper-models/ggml-base.bin',
  '.cache/orvane/qdrant-data/notes',
  '.config/autostart/orvane.desktop',
];
/**
 * Written notes, telemetry and logs have to outlast the erasing.
 */
const KEPT = [`${DATA}/notes/Personal/1-plans.md`, `${DATA}/telemetry.json`, `${DATA}/logs/meetings.log`];

/**
 * Exists in the page and not in this process, so it may be used just in functions that are handed
 * to `inPill`.
 */
declare const orvane: Bridge;
let desktop: VirtualDesktop;
let shell: Shell;
const scope = new Scope();

const standing = (paths: string[]) => paths.filter((path) => existsSync(join(desktop.home, path)));
/**
 * Sends the source text of the function to the page. It can therefore use the page's globals but
 * no variable of this file, and its answer has to survive the way back.
 */
function inPill<Answer>(act: () => Promise<Answer>): Promise<Answer> {
  const [pill] = shell.windows;
  if (!pill) throw new Error('There is no pill');
  return pill.evaluate(`(${act})()`);
}

beforeAll(async () => {
  desktop = await startVirtualDesktop();
  // Comes before the service is built, so that it finds the home and environment of the desktop
  // instead of the real user's.
  desktop.enter();
  // A control panel that is still drawing its first view stores what that begins with
  process.env.START_MINIMIZED = 'true';
  const userData = join(desktop.home, DATA);
  // The browser can take a minute to write what a page stores now
  await storeForPages(userData, { 'customPrompt.cleanup': 'Zyzzyva' });
  const crypto = new SecretCrypto({ userData, logger, keychain: keychainItem() });
  const environment = new EnvironmentManager({ userData, logger, crypto });
  const background = prepareBackground({ userData, environment, scope });
  const routes = new PageRoutes(pageFiles(join(process.cwd(), 'dist/window')));
  const { serve } = routes;
  const created = await createShell({ userData, origin: 'https://app.orvane.localhost', serve }, []);
  if (!created) throw new Error('Another instance runs on this desktop');
  shell = created;
  scope.onStop(() => shell.quit());
  // Quitting does nothing here, since the service shares its process with the tests.
  const life = { quit: () => undefined, isEnding: () => false };
  await startApp({ userData, environment, background, shell, routes, scope, ...life });
});
// The scope comes first, because it quits the browser, which needs the desktop until then.
afterAll(async () => {
  await scope.stop();
  await desktop.stop();
});

it('erases what the user has said, set and downloaded, in the running application', async () => {
  await inPill(async () => {
    await orvane.saveDictationKey('F9');
    await orvane.setAutoStartEnabled(true);
    const { id } = await orvane.saveTranscription('said');
    await orvane.saveTranscriptionAudio(id, new Uint8Array([1]));
  });
  // What the application has made is left as it is; the rest is filled with empty files, so that
  // every path on both lists exists before the erasing.
  for (const path of [...ERASED, ...KEPT].map((name) => join(desktop.home, name))) {
    if (existsSync(path)) continue;
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, '');
  }
  // Files come and go meanwhile, which grep calls an error although it has searched all others
  const search = `grep -rls Zyzzyva '${join(desktop.home, DATA)}' || true`;
  const readable = () => desktop.run('sh', ['-c', search]);
  // The word has to be found first, or its absence later would prove nothing.
  expect(await readable()).not.toBe('');
  // The storage is counted in the same call, right after the erasing and before the page can be
  // replaced.
  const erased = await inPill(async () => [await orvane.cleanupApp(), localStorage.length]);
  expect(erased).toEqual([{ success: true, message: 'Cleanup completed', errors: [] }, 0]);
  expect([standing(ERASED), standing(KEPT)]).toEqual([[], KEPT]);
  expect(await readable()).toBe('');
});

it('names what could not be erased, and erases the rest', async () => {
  // A folder in place of the database file is what can't be erased. This call would throw if the
  // database were still there.
  mkdirSync(join(desktop.home, DATA, 'transcriptions.db'));
  writeFileSync(join(desktop.home, DATA, 'auth-token.bin'), '');
  expect(await inPill(() => orvane.cleanupApp())).toMatchObject({
    success: false,
    errors: [expect.stringContaining('DB file: ')],
  });
  // The token is gone although the database failed, so one failure doesn't end the erasing.
  expect(standing(ERASED)).toEqual([`${DATA}/transcriptions.db`]);
});
