/*
 * Checks the echo canceller by the sound that comes out of it. Most cases send made speech and its
 * echo through the installed helper, in the order in which a meeting would deliver them, and
 * compare the loudness before and after. The stopping test puts a shell script in the helper's
 * place to control its pace, and the last test needs no process, as it covers only the cutting of
 * frames.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { computeFloat32RMS, pcm16ToFloat32 } from '../../../shared/speech/wav.ts';
import { platformToken } from '../../core/processes/helperPrograms.ts';
import { scratchFolder } from '../testing/madeAudio.ts';
import { echoOf, noise, samplesOf, speech, toPcm } from '../testing/madeSound.ts';
import { MeetingAecManager, readFrames } from './meetingAecManager.ts';

const SENTENCE =
  'We should move the launch to the second week of March, because the supplier needs more time. ';
const played = speech('rms', SENTENCE.repeat(3));

interface Delivery {
  /** How long the chunks of the loudspeakers are. */
  periodMs: number;
  /** When the microphone's frame of this moment arrives; never, where it is lost. */
  micArrival(at: number): number | null;
}

/** Feeds the real canceller in the order in which the two streams would arrive. */
async function cancel(heard: Float32Array, { periodMs, micArrival }: Delivery): Promise<Float32Array> {
  const canceller = new MeetingAecManager({ platform: 'linux', logger: silentLogger });
  const cleaned: Uint8Array[] = [];
  expect(await canceller.start({ onMicChunk: (bytes) => cleaned.push(bytes) })).toBe(true);
  // A piece can be delivered only once its last sample has been recorded, so its time is that of
  // its end.
  const piecesOf = (sound: Float32Array, length: number) =>
    Array.from({ length: Math.ceil(sound.length / length) }, (_piece, index) => ({
      endMs: ((index + 1) * length) / samplesOf(1),
      pcm: toPcm(sound.subarray(index * length, (index + 1) * length)),
    }));
  const arrivals = [
    ...piecesOf(played, samplesOf(periodMs)).map(({ endMs, pcm }) => ({
      at: endMs as number | null,
      write: () => canceller.processSystemBuffer(pcm),
    })),
    ...piecesOf(heard, 800).map(({ endMs, pcm }) => ({
      at: micArrival(endMs),
      write: () => canceller.processMicBuffer(pcm),
    })),
  ];
  // Lost frames sort as 0, which does no harm because they are skipped. A refused write has queued
  // nothing, so polling with `write` itself sends the piece once.
  for (const { at, write } of arrivals.sort((a, b) => (a.at ?? 0) - (b.at ?? 0))) {
    // It refuses while it is far behind.
    if (at !== null && !write()) await expect.poll(write).toBe(true);
  }
  // The helper hands out what it still holds while it stops, so `cleaned` is complete only after
  // this.
  await canceller.stop();
  return pcm16ToFloat32(Buffer.concat(cleaned));
}

/**
 * Only the end is measured, which leaves the canceller the time before it to adapt. A tenth of the
 * amplitude is a loss of 20 dB.
 */
const lossInLast = (milliseconds: number, before: Float32Array, after: Float32Array): number => {
  const level = (sound: Float32Array) => computeFloat32RMS(sound.subarray(-samplesOf(milliseconds)));
  return 20 * Math.log10(level(before) / level(after));
};

describe('the echo canceller', () => {
  // The number is the echo's delay in milliseconds. In the second case a microphone frame that
  // ends at 80 ms arrives at 60, while the loudspeaker chunk it echoes arrives at 100. In the busy
  // window, frames that end at 210 and 390 ms both arrive at 400.
  it.each<[string, number, Delivery]>([
    ['in an even flow', 80, { periodMs: 40, micArrival: (at) => at + 30 }],
    ['that arrives before the sound it repeats', 5, { periodMs: 100, micArrival: (at) => at - 20 }],
    ['of a wireless loudspeaker', 220, { periodMs: 40, micArrival: (at) => at + 30 }],
    [
      'from a microphone that starts late',
      80,
      { periodMs: 40, micArrival: (at) => (at < 900 ? null : at + 30) },
    ],
    ['whose first frames come at once', 80, { periodMs: 40, micArrival: (at) => Math.max(700, at + 30) }],
    ['from a busy window', 80, { periodMs: 40, micArrival: (at) => Math.ceil(at / 200) * 200 }],
    ['after an outage', 80, { periodMs: 40, micArrival: (at) => (at > 2000 && at < 4000 ? null : at + 30) }],
  ])('takes an echo %s down by 20 dB', async (_case, delayMs, delivery) => {
    const hiss = noise(played.length, 0.0005);
    // An echo can run on past the end of the hiss, and without the 0 those samples would become
    // NaN.
    const heard = echoOf(played, delayMs).map((sample, at) => sample + (hiss[at] ?? 0));
    const loss = lossInLast(8000, heard, await cancel(heard, delivery));
    expect(loss).toBeGreaterThan(20);
  });

  it('leaves a voice that the loudspeakers did not play, to its last sample', async () => {
    const own = speech(
      'slt',
      'That works for me, and I will tell the team about the new date this afternoon.',
    );
    // The voice follows the echo instead of overlapping it, so the last three seconds can be
    // judged alone. A loss below 3 dB keeps more than about 70% of the amplitude.
    const heard = new Float32Array([...echoOf(played, 80), ...own]);
    const cleaned = await cancel(heard, { periodMs: 40, micArrival: (at) => at + 30 });
    expect(cleaned.length).toBe(heard.length);
    expect(lossInLast(3000, heard, cleaned)).toBeLessThan(3);
  });

  it('has the time that it needs at the end for what it was given', async () => {
    const source = scratchFolder();
    const bin = join(source, 'resources/bin');
    mkdirSync(bin, { recursive: true });
    const isAllowed = join(source, 'allowed');
    // Swallows 500,000 bytes, then answers one frame: the length 1 in four bytes, lowest first,
    // and one letter.
    const half = (name: string) => `head -c 500000 >/dev/null; printf '\\1\\0\\0\\0${name}'`;
    const script = `echo '{"type":"start"}' >&2; ${half('a')}; until [ -e ${isAllowed} ]; do sleep 0.02; done; ${half('b')}`;
    writeFileSync(join(bin, `meeting-aec-helper-${platformToken()}`), `#!/bin/sh\n${script}`, {
      mode: 0o755,
    });
    const canceller = new MeetingAecManager({
      platform: 'linux',
      logger: silentLogger,
      folders: { source, resources: null },
    });
    const heard: string[] = [];
    const hasBegun = deferred<void>();
    const onMicChunk = (bytes: Uint8Array) => {
      // The payload is a Buffer, whose text is the letter itself; a plain Uint8Array would give
      // "97".
      heard.push(String(bytes));
      hasBegun.resolve();
    };
    await canceller.start({ onMicChunk });
    canceller.processMicBuffer(new Uint8Array(1_000_000));
    // Only the timers are faked, so the script runs in real time. The first wait of `stop` ends at
    // 2000 ms with input unread but "a" written since it began, so it waits again. At 3000 ms the
    // script may go on, and "b" shows that it was not killed.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const stopping = canceller.stop();
    await hasBegun.promise;
    await vi.advanceTimersByTimeAsync(3000);
    writeFileSync(isAllowed, '');
    await stopping;
    vi.useRealTimers();
    expect(heard).toEqual(['a', 'b']);
  });

  it('is done without where no build fits the machine', async () => {
    const canceller = new MeetingAecManager({ platform: 'win32', logger: silentLogger });
    expect(await canceller.start({ onMicChunk: () => undefined })).toBe(false);
    expect(canceller.processMicBuffer(Uint8Array.of(1, 2))).toBe(false);
  });
});

it('finds frames however the reads cut them', () => {
  const frames: number[][] = [];
  const read = readFrames((payload) => frames.push([...payload]));
  // The first length is split over two reads and its samples over three; the last read also brings
  // two whole frames.
  for (const bytes of [[3, 0], [0, 0, 7], [8], [9, 1, 0, 0, 0, 5, 2, 0, 0, 0, 6, 6]])
    read(Buffer.from(bytes));
  expect(frames).toEqual([[7, 8, 9], [5], [6, 6]]);
});
