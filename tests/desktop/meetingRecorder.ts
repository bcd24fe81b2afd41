// Drives the window's meeting recorder in the running application, without any of its views.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { JSHandle, Page } from 'playwright-core';
import { build, type Rolldown } from 'vite';
import { installSmallRecogniser } from '../servers/installSmallRecogniser.ts';
import type { LaunchOptions } from './orvane.ts';
import type { VirtualDesktop } from './virtualDesktop.ts';

type Store = typeof import('../../src/window/meetings/recording/meetingRecordingStore.ts');

/** Without this entry a first start gives meetings the speech settings of dictation. */
export const OWN_MEETING_SETTINGS = { meetingFollowsTranscription: 'false' };

/** Installs it on that desktop, and answers the options of a start whose meetings use it. */
export async function onSmallRecogniser({ home }: VirtualDesktop, env?: NodeJS.ProcessEnv) {
  const [resources, models] = [join(home, 'resources'), join(home, 'models')];
  await installSmallRecogniser(resources);
  mkdirSync(join(models, 'whisper-models'), { recursive: true });
  writeFileSync(join(models, 'whisper-models', 'ggml-base.bin'), '');
  return {
    env: { ORVANE_RESOURCES: resources, ORVANE_CACHE_ROOT: models, ...env },
    storage: OWN_MEETING_SETTINGS,
    settings: {
      meetingTranscriptionMode: 'local',
      meetingLocalTranscriptionProvider: 'whisper',
      meetingWhisperModel: 'base',
    },
  } satisfies LaunchOptions;
}

let bundle: Promise<string> | undefined;

async function buildStore(): Promise<string> {
  const entry = 'src/window/meetings/recording/meetingRecordingStore.ts';
  // A second port in one page would take the first one's answers.
  const load = (id: string) =>
    id.endsWith('/window/bridge/index.ts') ? 'export const bridge = orvane;' : null;
  const [{ output }] = (await build({
    configFile: 'vite.config.ts',
    root: '.',
    logLevel: 'error',
    plugins: [{ name: 'bridge-of-the-page', enforce: 'pre', load }],
    build: { write: false, lib: { entry, formats: ['iife'], name: 'store' } },
    define: { 'process.env.NODE_ENV': '"production"' },
  })) as [Rolldown.RolldownOutput];
  return `(() => { ${output[0].code}; return store; })()`;
}

/** Puts a recorder into a page that has none, such as the pill's. */
export async function meetingRecorderIn(page: Page) {
  bundle ??= buildStore();
  const store: JSHandle<Store> = await page.evaluateHandle(await bundle);
  return {
    start: (noteId: number) =>
      store.evaluate(({ startRecording }, id) => startRecording({ noteId: id }), noteId),
    stop: () => store.evaluate(({ stopMeetingRecording }) => stopMeetingRecording()),
    state: () => store.evaluate(({ useMeetingRecordingStore }) => useMeetingRecordingStore.getState()),
  };
}

/** From now on the microphone hears the loudspeaker, later and softer, as in a room. */
export function addEcho(desktop: VirtualDesktop): void {
  const room =
    'parec -d vspeaker.monitor --latency-msec=30 | pacat -d vmicpipe --latency-msec=120 --volume=52000';
  desktop.start('sh', ['-c', room]);
}
