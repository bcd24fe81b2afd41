import { createAbortError } from '../../../shared/async/abortError.ts';
import { runProgram } from '../../core/processes/runProgram.ts';
import { hasWrittenAll } from '../../speech/audio/ffmpegUtils.ts';

const AAC_BITRATE = '48k';
const QUIETLY = ['-hide_banner', '-loglevel', 'error', '-y'];

/** The index stands at the front, so that a player can start and seek at once. */
export const SEEKABLE = ['-movflags', '+faststart'];

/** A file of bare 16-bit samples of one channel. */
export const rawInput = (path: string, sampleRate: number): string[] => [
  ...['-f', 's16le', '-ar', String(sampleRate), '-ac', '1', '-i', path],
];

export async function runFfmpeg(
  ffmpeg: string | null,
  args: readonly string[],
  signal?: AbortSignal,
): Promise<void> {
  if (!ffmpeg) throw new Error('FFmpeg not found');
  const { ended, error, ...outcome } = await runProgram(ffmpeg, [...QUIETLY, ...args], {
    signal,
    endsWithService: true,
  });
  if (ended === 'signal') throw createAbortError('Cancelled');
  if (error) throw error;
  const { code, stderr } = outcome;
  if (!hasWrittenAll(outcome)) throw new Error(`ffmpeg exited ${code}: ${stderr.trim().slice(-300)}`);
}

export const encodePcmToM4a = (
  ffmpeg: string | null,
  pcm: string,
  output: string,
  sampleRate: number,
  signal?: AbortSignal,
) =>
  runFfmpeg(
    ffmpeg,
    [...rawInput(pcm, sampleRate), '-c:a', 'aac', '-b:a', AAC_BITRATE, ...SEEKABLE, output],
    signal,
  );

/** Copies the packets from that second on; nothing is encoded again. */
export const trimAudio = (ffmpeg: string | null, input: string, output: string, startSeconds: number) =>
  runFfmpeg(ffmpeg, ['-ss', Math.max(0, startSeconds).toFixed(3), '-i', input, '-c', 'copy', output]);
