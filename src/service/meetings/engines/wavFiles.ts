import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as letOthersRun } from 'node:timers/promises';
import { loudnessFrames } from '../../../shared/meetings/words/loudness.ts';
import { SAMPLE_RATE } from '../../../shared/meetings/words/timedWords.ts';
import { wavToInt16Samples } from '../../../shared/speech/wav.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';
import { outsideInput } from '../../speech/audio/convertAudio.ts';
import { rawInput, runFfmpeg } from '../archive/ffmpeg.ts';
import { DEFAULT_SAMPLE_RATE } from '../archive/metaFile.ts';

/** Measured in a few milliseconds. */
const SAMPLES_AT_ONCE = 120 * SAMPLE_RATE;

/** Writes an archived track as the engines take it. */
export function decodeToWav(ffmpeg: string | null, track: string, wav: string, signal?: AbortSignal) {
  const input = track.endsWith('.pcm') ? rawInput(track, DEFAULT_SAMPLE_RATE) : outsideInput(track);
  return runFfmpeg(
    ffmpeg,
    [...input, '-ac', '1', '-ar', String(SAMPLE_RATE), '-c:a', 'pcm_s16le', wav],
    signal,
  );
}

export const wavSamples = async (wav: string): Promise<Int16Array> => wavToInt16Samples(await readFile(wav));

export const readTrack = (ffmpeg: string | null, track: string): Promise<Int16Array> =>
  withPrivateFolder('fingerprints', async (folder) => {
    const wav = join(folder, 'track.wav');
    await decodeToWav(ffmpeg, track, wav);
    return wavSamples(wav);
  });

/** A dictation may be under way beside it, so hours of audio are measured bit by bit. */
export async function wavLoudness(wav: string): Promise<number[]> {
  const samples = await wavSamples(wav);
  const levels: number[] = [];
  for (let start = 0; start < samples.length; start += SAMPLES_AT_ONCE) {
    levels.push(...loudnessFrames(samples.subarray(start, start + SAMPLES_AT_ONCE), SAMPLE_RATE));
    await letOthersRun();
  }
  return levels;
}
