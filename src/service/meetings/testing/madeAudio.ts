import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { CapturedTrack } from '../capture/records.ts';

const RATE = 24_000;

export function scratchFolder(parent = tmpdir()): string {
  const folder = mkdtempSync(join(parent, 'orvane-test-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** Silence with a tone from each first second to each second one. */
export function tones(
  seconds: number,
  stretches: Array<[number, number]> = [[0, seconds]],
  hertz = 440,
): Int16Array {
  return Int16Array.from({ length: seconds * RATE }, (_, index) =>
    stretches.some(([from, to]) => index >= from * RATE && index < to * RATE)
      ? Math.sin((2 * Math.PI * hertz * index) / RATE) * 8000
      : 0,
  );
}

/** As a recording leaves it behind. */
export function rawTrack(samples: Int16Array, startedAt: number, folder = scratchFolder()): CapturedTrack {
  const pcmPath = join(folder, 'track.pcm');
  writeFileSync(pcmPath, samples);
  return { pcmPath, startedAt, gaps: [] };
}

/** The samples of any audio file, through ffmpeg's filters where some are named. */
export function decoded(path: string, filter = 'anull'): Int16Array {
  const args = [
    '-v',
    'error',
    '-i',
    path,
    '-af',
    filter,
    '-ar',
    String(RATE),
    '-ac',
    '1',
    '-f',
    's16le',
    '-',
  ];
  return new Int16Array(Uint8Array.from(execFileSync('ffmpeg', args, { maxBuffer: 1 << 28 })).buffer);
}
