/// <reference path="./x11.d.ts" />
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { delay } from '../../src/shared/async/delay.ts';
import { Scope } from '../../src/shared/async/scope.ts';
import { Keyboard } from '../../src/shell/x11/keyboard.ts';
import { XServer } from '../../src/shell/x11/server.ts';
import { type Application, startApplication } from '../../tests/desktop/application.ts';
import { userDataOf } from '../../tests/desktop/orvane.ts';
import { storeForPages } from '../../tests/desktop/pageStorage.ts';
import { startVirtualDesktop, type VirtualDesktop } from '../../tests/desktop/virtualDesktop.ts';
import { installSmallRecogniser } from '../../tests/servers/installSmallRecogniser.ts';

/** How long the speech server takes for each answer. */
export const SERVER_MS = 100;
export const ANSWER = 'What the speech server always answers.';
const F8 = 0xffc5;

/** A desktop on which the built application is measured as its user meets it. */
export interface Stage {
  readonly desktop: VirtualDesktop;
  /** A connection to its display server, of a program like any other. */
  readonly server: XServer;
  /** Presses the dictation key or lets go of it; answers when. */
  dictationKey(direction: 'down' | 'up'): number;
  /** `configuration` is the folder of a user's settings and data, if not that of the desktop's own user. */
  start(configuration?: string, env?: NodeJS.ProcessEnv): Application;
  /** Settles when a dictation can begin. */
  startReady(env?: NodeJS.ProcessEnv): Promise<Application>;
  stop(): Promise<void>;
}

export async function buildStage(): Promise<Stage> {
  const scope = new Scope();
  const desktop = await startVirtualDesktop({ sound: true });
  scope.onStop(() => desktop.stop());
  process.env.DISPLAY = desktop.env.DISPLAY;
  const server = scope.own(await XServer.connect());
  const keyboard = new Keyboard(server);
  const resources = join(desktop.home, 'resources');
  const [keys] = await Promise.all([
    server.extension('xtest'),
    keyboard.readLayout(),
    installSmallRecogniser(resources),
  ]);
  const cache = join(desktop.home, 'models');
  mkdirSync(join(cache, 'whisper-models'), { recursive: true });
  writeFileSync(join(cache, 'whisper-models', 'ggml-base.bin'), '');

  const start: Stage['start'] = (configuration = desktop.env.XDG_CONFIG_HOME, env = {}) =>
    startApplication(desktop, ['--hidden'], {
      XDG_CONFIG_HOME: configuration,
      ORVANE_RESOURCES: resources,
      ORVANE_CACHE_ROOT: cache,
      DICTATION_KEY: 'F8',
      ACTIVATION_MODE: 'push',
      SMALL_RECOGNISER_ANSWER: ANSWER,
      SMALL_RECOGNISER_DELAY_MS: `${SERVER_MS}`,
      ...env,
    });
  return {
    desktop,
    server,
    dictationKey(direction) {
      const type = direction === 'down' ? keys.KeyPress : keys.KeyRelease;
      const at = performance.now();
      keys.FakeInput(type, keyboard.keycodeOf(F8) ?? 0, 0, 0, 0, 0);
      return at;
    },
    start,
    async startReady(env) {
      const application = start(undefined, env);
      await application.waitFor('whisper-server started');
      await delay(1000);
      return application;
    },
    stop: () => scope.stop(),
  };
}

/** The first start of all writes the settings that later ones find. */
export async function makeSettings(
  stage: Stage,
  configuration?: string,
  settings: Readonly<Record<string, string>> = {},
): Promise<void> {
  const userData = configuration ? join(configuration, 'Orvane') : userDataOf(stage.desktop);
  // The bench listens to the microphone itself, which looks like a meeting
  await storeForPages(userData, {
    onboardingCompleted: 'true',
    notifyMeetingDetection: 'false',
    ...settings,
  });
  const application = stage.start(configuration);
  await application.waitFor('Pill painted');
  await delay(1500);
  await application.quit();
}
