/*
 * Decodes tracks into wav files of one form and reads them back, either whole or a stretch at a
 * time. wavOnDisk finds where the samples begin and then fetches only what is asked for, which
 * lets wavLoudness walk through a long file in blocks.
 */
import { closeSync, openSync, readSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as letOthersRun } from 'node:timers/promises';
import { loudnessFrames } from '../../../shared/meetings/words/loudness.ts';
import { SAMPLE_RATE } from '../../../shared/meetings/words/timedWords.ts';
import type { Samples } from '../../../shared/speech/planChunks.ts';
import { wavToInt16Samples } from '../../../shared/speech/wav.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';
import { outsideSound } from '../../speech/audio/ffmpegUtils.ts';
import { rawInput, runFfmpeg } from '../archive/ffmpeg.ts';
import { DEFAULT_SAMPLE_RATE } from '../archive/metaFile.ts';

/** Measured in a few milliseconds. */
const SAMPLES_AT_ONCE = 120 * SAMPLE_RATE;
const LONGEST_HEADER = 4096;

/** Writes an archived track as the engines take it. */
export function decodeToWav(ffmpeg: string | null, track: string, wav: string, signal?: AbortSignal) {
  // A .pcm file has no header that tells its rate, so ffmpeg must be given it.
  const input = track.endsWith('.pcm') ? rawInput(track, DEFAULT_SAMPLE_RATE) : outsideSound(track);
  return runFfmpeg(
    ffmpeg,
    [...input, '-map_metadata', '-1', '-ac', '1', '-ar', String(SAMPLE_RATE), '-c:a', 'pcm_s16le', wav],
    signal,
  );
}

const wavSamples = async (wav: string): Promise<Int16Array> => wavToInt16Samples(await readFile(wav));

/**
 * Opens and closes the file for each read, so a Samples object holds no descriptor and needs no
 * closing.
 */
function readBytes(path: string, position: number, length: number): Uint8Array {
  const [file, bytes] = [openSync(path, 'r'), new Uint8Array(length)];
  try {
    return bytes.subarray(0, readSync(file, bytes, 0, length, position));
  } finally {
    closeSync(file);
  }
}

/** Never holds more of them than the stretch that is asked for: two hours are 230 MB. */
export function wavOnDisk(wav: string): Samples {
  // The offset of the samples within the bytes read is the length of the header. It must lie
  // within LONGEST_HEADER, which is why decodeToWav drops the metadata.
  const first = wavToInt16Samples(readBytes(wav, 0, LONGEST_HEADER)).byteOffset;
  // Counted from the file's size: with 44 bytes of header, 320,044 bytes are 160,000 samples.
  const length = Math.floor((statSync(wav).size - first) / 2);
  return {
    length,
    subarray(start, end) {
      // Of 100 samples, 90 to 120 gives 10, and a start behind the end gives none. Without the
      // limit, the unread rest of the buffer would pass for silence.
      const count = Math.max(0, Math.min(end, length) - start);
      return new Int16Array(readBytes(wav, first + start * 2, count * 2).buffer);
    },
  };
}

export const readTrack = (ffmpeg: string | null, track: string): Promise<Int16Array> =>
  withPrivateFolder('fingerprints', async (folder) => {
    const wav = join(folder, 'track.wav');
    await decodeToWav(ffmpeg, track, wav);
    return wavSamples(wav);
  });

/** A dictation may be under way beside it, so hours of audio are measured bit by bit. */
export async function wavLoudness(wav: string): Promise<number[]> {
  const samples = wavOnDisk(wav);
  const levels: number[] = [];
  for (let start = 0; start < samples.length; start += SAMPLES_AT_ONCE) {
    levels.push(...loudnessFrames(samples.subarray(start, start + SAMPLES_AT_ONCE), SAMPLE_RATE));
    // Reading and measuring block the thread, so other work gets its turn between two blocks.
    await letOthersRun();
  }
  return levels;
}
