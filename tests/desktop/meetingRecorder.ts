// Drives the window's meeting recorder in the running application, without any of its views.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { JSHandle, Page } from 'playwright-core';
import { build, type Rolldown } from 'vite';
import { buildValues } from '../../scripts/buildValues.mjs';
import { installSmallRecogniser } from '../servers/installSmallRecogniser.ts';
import type { LaunchOptions } from './orvane.ts';
import type { VirtualDesktop } from './virtualDesktop.ts';

type Store = typeof import('../../src/window/meetings/recording/meetingRecordingStore.ts');

/** Installs it on that desktop, and answers the options of a start whose meetings use it. */
export async function onSmallRecogniser({ home }: VirtualDesktop, env?: NodeJS.ProcessEnv) {
  const [resources, models] = [join(home, 'resources'), join(home, 'models')];
  await installSmallRecogniser(resources);
  mkdirSync(join(models, 'whisper-models'), { recursive: true });
  writeFileSync(join(models, 'whisper-models', 'ggml-base.bin'), '');
  return {
    env: { ORVANE_RESOURCES: resources, ORVANE_CACHE_ROOT: models, ...env },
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
    configFile: false,
    logLevel: 'error',
    plugins: [{ name: 'bridge-of-the-page', enforce: 'pre', load }],
    build: { write: false, lib: { entry, formats: ['iife'], name: 'store' } },
    define: { ...buildValues, 'process.env.NODE_ENV': '"production"' },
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
  // Inside the sound server, which catches up: a pipe of two programs falls seconds behind on a busy machine.
  const room = `
    pactl load-module module-remap-sink master=vmicpipe sink_name=room
    pactl set-sink-volume room 52000
    pactl load-module module-loopback source=vspeaker.monitor sink=room source_dont_move=1 sink_dont_move=1 \
      latency_msec=150 max_latency_msec=300 adjust_time=1 fast_adjust_threshold_msec=300`;
  desktop.start('sh', ['-c', room]);
}
