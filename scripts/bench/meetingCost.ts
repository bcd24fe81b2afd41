/*
 * Measures what recording a meeting costs: processor load in real time, and growth of memory over
 * an hour fed in at high speed. Load is the difference between two readings of the work done by
 * the application and its descendants. For growth, a page sends noise through the bridge, a local
 * provider server answers with made-up lines, and memory is read once page and service have
 * collected their garbage. Each measurement has a virtual desktop of its own, which is stopped
 * even when a step throws.
 */
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { delay } from '../../src/shared/async/delay.ts';
import { MEETING_BYTES_PER_SECOND } from '../../src/shared/speech/audioUtils.ts';
import { addEcho, meetingRecorderIn, onSmallRecogniser } from '../../tests/desktop/meetingRecorder.ts';
import { type LaunchOptions, launchOrvane, type Orvane } from '../../tests/desktop/orvane.ts';
import { startVirtualDesktop } from '../../tests/desktop/virtualDesktop.ts';
import { KEYS } from '../../tests/servers/providers/accounts.ts';
import { startProviderServer } from '../../tests/servers/providers/providerServer.ts';
import type { Session } from '../../tests/servers/providers/routes.ts';
import type { Figure } from './figure.ts';
import { commandLineOf, megabytesOf, withDescendants, workOf } from './processes.ts';

const SENTENCE = 'We should talk about the weather and the price of the new house. ';
const SETTLING_MS = 8000;
const MEASURED_MS = 20_000;
const SECONDS_A_LINE = 5;
const PROGRAM = fileURLToPath(new URL('../../dist/service/main.mjs', import.meta.url));
const COLLECTED = 'Garbage collected';
/**
 * A whole module in a URL, for --import. gc exists only because the service is started with
 * --expose-gc, and the logged line tells the bench that the collection is over.
 */
const COLLECTOR = `data:text/javascript,process.on('SIGUSR2', () => { gc(); console.log('${COLLECTED}'); })`;

async function inMeeting<Result>(
  options: LaunchOptions,
  measure: (orvane: Orvane, noteId: number) => Promise<Result>,
): Promise<Result> {
  const desktop = await startVirtualDesktop({ sound: true });
  try {
    const orvane = await launchOrvane(desktop, options);
    const recorder = await meetingRecorderIn(await orvane.window('pill'));
    const noteId = (await orvane.bridge.saveNote('A meeting', '')).note?.id ?? 0;
    await recorder.start(noteId);
    // An error in the recorder's state is thrown, so that no figure comes from a meeting that
    // failed to start.
    const { error } = await recorder.state();
    if (error) throw new Error(error);
    // The await matters: without it the finally below would stop the desktop while the measurement
    // still runs.
    return await measure(orvane, noteId).finally(orvane.quit);
  } finally {
    await desktop.stop();
  }
}

/**
 * The process here is the application's and hides the global one, which is the bench itself.
 */
async function loadOf({ process }: Orvane, name: string): Promise<Figure> {
  await delay(SETTLING_MS);
  // Listed once, after settling, so both readings cover the same processes. The speech server is
  // left out by its command line.
  const family = withDescendants(process.pid ?? 0).filter(
    (pid) => !commandLineOf(pid).includes('whisper-server'),
  );
  const before = workOf(family);
  await delay(MEASURED_MS);
  // Work that grows by 3,000 ms within the 20,000 ms is a load of 15 %.
  return { name, unit: '%', aim: 20, values: [((workOf(family) - before) / MEASURED_MS) * 100] };
}

/** While the others speak without a pause, and the microphone hears them: with the note in view, then behind the call. */
export async function loadWhileRecording(): Promise<Figure[]> {
  const desktop = await startVirtualDesktop({ sound: true });
  try {
    const talk = join(desktop.home, 'talk.wav');
    // Played only once, so it has to outlast both measurements: twice 8 + 20 s, or 56 s.
    await desktop.run('flite', ['-voice', 'rms', '-t', SENTENCE.repeat(20), '-o', talk]);
    const orvane = await launchOrvane(
      desktop,
      await onSmallRecogniser(desktop, { SMALL_RECOGNISER_ANSWER: SENTENCE }),
    );
    await orvane.bridge.startManualMeeting();
    await orvane.waitFor('Meeting transcription started successfully');
    addEcho(desktop);
    desktop.start('paplay', ['-d', 'vspeaker', talk]);
    // Measured first, while the note's window is still open; minimising it comes after. The
    // results are returned the other way round, because this name refers back to the other figure.
    const inView = await loadOf(orvane, 'The same with its note in view');
    await desktop.run('xdotool', ['windowminimize', await desktop.window('orvane-control-panel')]);
    return [await loadOf(orvane, 'Load in a meeting, less the speech server'), inView];
  } finally {
    await desktop.stop();
  }
}

/** Keeps none of the sound, and answers a line of its own for every few seconds of it. */
function serveLines({ socket, send }: Session): void {
  // Both count seconds of sound, not of the clock. At 4.9 s heard nothing is sent; at 5 s a line
  // starting at 0 goes out and told moves to 5, so the next is due at 10.
  let [heardSeconds, toldSeconds] = [0, 0];
  const tell = (transcript: string) =>
    send({
      type: 'Results',
      is_final: true,
      start: toldSeconds,
      channel: { alternatives: [{ transcript }] },
    });
  tell('');
  socket.on('message', (data: Buffer) => {
    heardSeconds += data.length / MEETING_BYTES_PER_SECOND;
    if (heardSeconds < toldSeconds + SECONDS_A_LINE) return;
    tell(Array.from({ length: 12 }, () => Math.random().toString(36).slice(2, 8)).join(' '));
    toldSeconds += SECONDS_A_LINE;
  });
}

/** Sixty times as fast as people speak. */
const feedMinutes = (page: Page, minutes: number) =>
  page.evaluate(async (seconds) => {
    // Twenty frames of 2,400 samples make a second, taking turns between the two sources, so each
    // source gets 24,000 samples. This function runs in the page and sees nothing of this module
    // except the seconds passed in.
    const frame = new Uint8Array(
      Int16Array.from({ length: 2400 }, () => (Math.random() - 0.5) * 8000).buffer,
    );
    const bridge = Reflect.get(globalThis, 'orvane');
    for (let second = 0; second < seconds; second++) {
      for (let sent = 0; sent < 20; sent++)
        bridge.meetingTranscriptionSend(frame, sent % 2 ? 'mic' : 'system');
      // The timer holds the pace to at most 1000 / 16, about 62 seconds of sound a second. Waiting
      // for an answer over the bridge too slows the feed down when the answers do.
      await Promise.all([bridge.getAppVersion(), new Promise((resolve) => setTimeout(resolve, 16))]);
    }
  }, minutes * 60);

/** Counted from the tenth minute, when everything has been used once. */
export async function growthOverAnHour(): Promise<Figure[]> {
  const provider = await startProviderServer();
  // Two sessions are readied, each with counters of its own.
  for (const serve of [serveLines, serveLines]) provider.serveNext(serve);
  const options: LaunchOptions = {
    command: [process.execPath, '--expose-gc', '--import', COLLECTOR, PROGRAM],
    env: { ...provider.env, DEEPGRAM_API_KEY: KEYS.deepgram },
    settings: { meetingTranscriptionMode: 'providers', meetingCloudTranscriptionProvider: 'deepgram' },
  };
  return inMeeting(options, async (orvane, noteId) => {
    const service = orvane.process.pid ?? 0;
    // Picked once, so that both readings are of the same pages.
    const pages = withDescendants(service).filter((pid) => commandLineOf(pid).includes('--type=renderer'));
    const after = async (minutes: number) => {
      const page = await orvane.window('pill');
      await feedMinutes(page, minutes);
      // At this pace the garbage alone swings by a hundred megabytes, and would hide what they keep
      await (await page.context().newCDPSession(page)).send('HeapProfiler.collectGarbage');
      // Noted before the signal, so that the second round cannot take the first round's line for
      // its own. Here kill only delivers SIGUSR2, which the collector handles.
      const from = orvane.log.length;
      orvane.process.kill('SIGUSR2');
      await orvane.waitFor(COLLECTED, from);
      await delay(SETTLING_MS);
      return { service: megabytesOf([service]), page: megabytesOf(pages) };
    };
    // The second reading follows 60 more minutes in the same meeting, so their difference is one
    // hour's growth.
    const [first, last] = [await after(10), await after(60)];
    const { transcript } = (await orvane.bridge.getNote(noteId)) ?? {};
    // 70 minutes at a line every 5 s are 840 lines from a single session. Far fewer would mean
    // that memory stayed low only because the lines were not kept.
    if (JSON.parse(transcript ?? '[]').length < 700) throw new Error('The meeting has lost its lines');
    return (['service', 'page'] as const).map(
      (part): Figure => ({
        name: `Growth of the ${part} in an hour of meeting`,
        unit: 'MB',
        aim: 30,
        values: [last[part] - first[part]],
      }),
    );
  }).finally(provider.stop);
}
