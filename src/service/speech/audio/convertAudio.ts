import { readFile, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { abortError } from '../../../shared/async/abortError.ts';
import { type Logger, silentLogger } from '../../../shared/logger.ts';
import { isPcm16Mono16kWav } from '../../../shared/speech/wav.ts';
import { type ProgramOutcome, runProgram } from '../../core/processes/runProgram.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';
import { getFFmpegPath } from './ffmpegPath.ts';

interface ConversionOptions {
  signal?: AbortSignal | undefined;
  logger?: Logger;
}
export interface WavOptions extends ConversionOptions {
  sampleRate?: number;
  channels?: number;
}
export interface Mp3Options extends ConversionOptions {
  audioBitrate?: string;
}
export interface AudioSegment {
  buffer: Uint8Array;
  mimeType?: string;
}

const FFMPEG_MISSING =
  'FFmpeg not found - the bundled FFmpeg is missing from this install and no system FFmpeg was found on PATH; reinstalling Orvane should fix this';

const AUDIO_FORMATS = 'mp3,wav,w64,mov,matroska,ogg,flac,aac,mpeg,mpegts,avi,asf,aiff,caf,amr,ac3,au,wv,ape';

/** A file that came from outside. ffmpeg goes by content, and a playlist would have it read the user's other files. */
export const outsideInput = (path: string): string[] => ['-format_whitelist', AUDIO_FORMATS, '-i', path];

/** Writes any audio file as WAV, by default in the shape that the local engines take. */
export const convertToWav = (
  input: string,
  output: string,
  { sampleRate = 16_000, channels = 1, ...options }: WavOptions = {},
): Promise<void> =>
  convert(
    [...outsideInput(input), '-ar', String(sampleRate), '-ac', String(channels), '-c:a', 'pcm_s16le'],
    output,
    options,
  );

/** Writes any audio file as a small MP3 that every cloud service accepts. */
export const convertToMp3 = (
  input: string,
  output: string,
  { audioBitrate = '64k', ...options }: Mp3Options = {},
): Promise<void> =>
  convert(
    [...outsideInput(input), '-vn', '-c:a', 'libmp3lame', '-b:a', audioBitrate, '-ar', '16000', '-ac', '1'],
    output,
    options,
  );

export const convertBufferToWav = (audio: Uint8Array, options: WavOptions = {}): Promise<Buffer> =>
  withPrivateFolder('reencode', async (folder) => {
    const [input, output] = [join(folder, 'input'), join(folder, 'output.wav')];
    await writeFile(input, audio);
    await convertToWav(input, output, options);
    return readFile(output);
  });

/** The audio as the local engines take it. Recordings of the windows are so already. */
export async function toEngineWav(audio: Uint8Array, options: WavOptions = {}): Promise<Uint8Array> {
  if (isPcm16Mono16kWav(audio)) return audio;
  if (!getFFmpegPath(options.logger)) {
    throw new Error('FFmpeg not found - required for audio conversion. Please ensure FFmpeg is installed.');
  }
  return convertBufferToWav(audio, options);
}

/** Joins the pieces of one recording end to end, whatever their rates, layouts and containers. */
export async function mergeAudioSegments(segments: readonly AudioSegment[]): Promise<Buffer> {
  const [first] = segments;
  if (!first) throw new Error('At least one audio segment is required');
  if (segments.length === 1) return Buffer.from(first.buffer);
  const ffmpeg = getFFmpegPath();
  if (!ffmpeg) throw new Error('FFmpeg not found - required for audio segment recovery');
  return withPrivateFolder(
    'audio-merge',
    async (folder) => {
      const inputs = segments.map(({ mimeType }, index) =>
        join(folder, `segment-${index}.${extensionOf(mimeType)}`),
      );
      await Promise.all(inputs.map((path, index) => writeFile(path, segments[index]?.buffer ?? '')));
      const output = join(folder, 'merged.webm');
      const outcome = await runProgram(ffmpeg, [
        ...inputs.flatMap(outsideInput),
        ...['-filter_complex', joiningGraph(inputs.length), '-map', '[out]'],
        ...['-c:a', 'libopus', '-b:a', '64k', '-y', output],
      ]);
      assertSuccess(outcome, 'FFmpeg audio merge');
      return readFile(output);
    },
    tmpdir(),
  );
}

async function convert(
  args: readonly string[],
  output: string,
  { signal, logger = silentLogger }: ConversionOptions,
): Promise<void> {
  if (signal?.aborted) throw abortError('Audio conversion cancelled');
  const ffmpeg = getFFmpegPath(logger);
  if (!ffmpeg) throw new Error(FFMPEG_MISSING);
  logger.debug('Converting audio with FFmpeg', { args, output }, 'ffmpeg');
  assertSuccess(await runProgram(ffmpeg, [...args, '-y', output], { signal }), 'FFmpeg');
  const size = await stat(output).then(
    (file) => file.size,
    () => null,
  );
  if (size === null) throw new Error('FFmpeg conversion produced no output file');
  if (size === 0) throw new Error('FFmpeg conversion produced empty output file');
  logger.debug('FFmpeg conversion complete', { size }, 'ffmpeg');
}

function assertSuccess({ ended, code, error, stderr }: ProgramOutcome, what: string): void {
  if (ended === 'signal') throw abortError('Audio conversion cancelled');
  if (error) throw new Error(`FFmpeg process error: ${error.message}`);
  if (code === 0) return;
  const tail = stderr.slice(-500).trim();
  throw new Error(`${what} exited with code ${code}${tail && `: ${tail}`}`);
}

function extensionOf(mimeType = 'audio/webm'): string {
  if (mimeType.includes('ogg')) return 'ogg';
  return mimeType.includes('mp4') ? 'm4a' : 'webm';
}

function joiningGraph(count: number): string {
  const inputs = Array.from({ length: count }, (_, index) => index);
  const chains = inputs.map(
    (index) => `[${index}:a]aresample=16000,aformat=sample_fmts=fltp:channel_layouts=mono[s${index}]`,
  );
  return [...chains, `${inputs.map((index) => `[s${index}]`).join('')}concat=n=${count}:v=0:a=1[out]`].join(
    ';',
  );
}
