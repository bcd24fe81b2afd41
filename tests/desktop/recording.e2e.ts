/*
 * Checks that recording loses no sound, by giving Chromium a fake microphone that plays a tone of
 * rising pitch. The page records with the real engine and returns the samples; the test reads the
 * pitch at many moments and works out which part of the tone was heard there. A last test counts
 * the audio nodes that stay in the browser's memory after a dictation and a meeting.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { encodeWav } from '../../src/window/recording/audio/wavBuilder.ts';
import { buildPage } from './buildPage.ts';
import type { RecordedSound } from './recordingPage.ts';

const SAMPLE_RATE = 16_000;
const FIRST_HERTZ = 300;
const HERTZ_PER_SECOND = 500;
const LASTING_MS = 2000;

/** A tone that rises steadily, so that its pitch tells how far into the file a moment was. */
function risingTone(seconds: number): Float32Array {
  return Float32Array.from({ length: seconds * SAMPLE_RATE }, (_value, index) => {
    const time = index / SAMPLE_RATE;
    // The pitch is the rate at which the bracket grows, 300 + 500 * time, hence the half before
    // the square. It runs from 300 Hz at the start to 2800 Hz after 5 seconds.
    return 0.6 * Math.sin(2 * Math.PI * (FIRST_HERTZ * time + (HERTZ_PER_SECOND / 2) * time ** 2));
  });
}

/** How many seconds into the tone the 40 ms around this moment of the recording were. */
function positionInTone(samples: readonly number[], seconds: number): number {
  // Measures the pitch from the distance between the first and last upward crossing of zero.
  // Around second 1 about 32 crossings span 31 periods of 20 samples: 31 * 16000 / 620 = 800 Hz,
  // and (800 - 300) / 500 = 1.
  const from = Math.round((seconds - 0.02) * SAMPLE_RATE);
  const rises: number[] = [];
  for (let index = from; index < from + 0.04 * SAMPLE_RATE; index += 1) {
    const [before = 0, after = 0] = [samples[index - 1], samples[index]];
    // Places the crossing between the two samples: with -1 before and 3 after, it lies 3/4 of a
    // sample before the index. Whole samples would be too coarse for the high pitches.
    if (before < 0 && after >= 0) rises.push(index - after / (after - before));
  }
  const hertz = ((rises.length - 1) * SAMPLE_RATE) / ((rises.at(-1) ?? 0) - (rises[0] ?? 0));
  return (hertz - FIRST_HERTZ) / HERTZ_PER_SECOND;
}

let folder: string;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvane-recording-'));
  const microphone = join(folder, 'microphone.wav');
  await writeFile(microphone, await encodeWav([risingTone(5)], SAMPLE_RATE).bytes());
  const show = await buildPage('tests/desktop/recordingPage.ts');
  // The microphone file must not loop, because a tone that starts again would give the same pitch
  // for two moments. Its 5 seconds outlast the longest recording, 500 ms prepared and 2000 ms
  // lasting.
  browser = await chromium.launch({
    executablePath: '/usr/bin/chromium',
    args: [
      '--no-sandbox',
      '--autoplay-policy=no-user-gesture-required',
      '--use-fake-ui-for-media-stream',
      '--use-fake-device-for-media-stream',
      `--use-file-for-fake-audio-capture=${microphone}%noloop`,
    ],
  });
  page = await browser.newPage();
  await show(page);
  await page.waitForFunction('globalThis.record');
});

afterAll(async () => {
  await browser?.close();
  await rm(folder, { recursive: true, force: true });
});

const record = (preparedMs: number): Promise<RecordedSound> =>
  page.evaluate(`record(${preparedMs}, ${LASTING_MS})`);

it.each([
  ['opened by the start', 0],
  ['prepared before it', 500],
])('records every moment of a microphone that was %s', async (_name, preparedMs) => {
  const { openSeconds, durationSeconds, copy, compressed } = await record(preparedMs);
  expect(durationSeconds).toBeCloseTo(openSeconds, 0);
  for (const samples of [copy, compressed]) {
    const lasting = samples.length / SAMPLE_RATE;
    // The encoder keeps whole frames of 60 ms only, so the last one may be missing.
    expect(lasting).toBeGreaterThan(openSeconds - 0.1);
    const delays: number[] = [];
    // Starts and ends 50 ms inside the recording, so that the 20 ms measured on either side of a
    // moment exist.
    for (let moment = 0.05; moment < lasting - 0.05; moment += 0.02) {
      delays.push(moment - positionInTone(samples, moment));
    }
    // A busy machine drops a few milliseconds here and there; a missing part would shift all that follows.
    delays.sort((one, other) => one - other);
    // Takes the delays at a tenth and nine tenths of the sorted list, so that a few wrong readings
    // at the ends do not count.
    const [early = 0, late = 0] = [0.1, 0.9].map((share) => delays[Math.floor(delays.length * share)]);
    // A recording without its first 100 ms would be ahead of its own time, with a delay of about
    // -0.1.
    expect(early).toBeGreaterThan(-0.05);
    // A gap of 100 ms halfway would lower the delays after it by 0.1, far more than the spread
    // allowed here.
    expect(late - early).toBeLessThan(0.02);
  }
});

it('forgets the sound graph of every dictation and every meeting', async () => {
  await page.evaluate('record(0, 100)');
  await page.evaluate('listen()');
  const browserSide = await page.context().newCDPSession(page);
  const objectGroup = 'nodes';
  const left = async () => {
    // Nodes that nothing refers to any more would still be counted if they had not been collected
    // first.
    await browserSide.send('HeapProfiler.collectGarbage');
    const expression = 'AudioWorkletNode.prototype';
    const { result: prototype } = await browserSide.send('Runtime.evaluate', { expression, objectGroup });
    const { objects } = await browserSide.send('Runtime.queryObjects', {
      prototypeObjectId: String(prototype.objectId),
      objectGroup,
    });
    const { result } = await browserSide.send('Runtime.callFunctionOn', {
      objectId: objects.objectId,
      functionDeclaration: 'function () { return this.length; }',
    });
    // The list of found nodes is itself held for the test. Unless it is released, it keeps them
    // alive and the count could not fall to 0 at a later poll.
    await browserSide.send('Runtime.releaseObjectGroup', { objectGroup });
    return result.value;
  };
  await expect.poll(left).toBe(0);
});
