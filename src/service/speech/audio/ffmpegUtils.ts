import { existsSync } from 'node:fs';
import { readFile, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createAbortError } from '../../../shared/async/abortError.ts';
import type { Environment } from '../../../shared/brand.ts';
import { codedError } from '../../../shared/codedError.ts';
import { type Logger, silentLogger } from '../../../shared/logger.ts';
import { pcm16ToWav } from '../../../shared/speech/audioUtils.ts';
import { isPcm16Mono16kWav } from '../../../shared/speech/wav.ts';
import type { ApplicationFolders } from '../../core/processes/applicationFolders.ts';
import { becomesExecutable, mayExecute } from '../../core/processes/binaryResolver.ts';
import { binFolders, platformToken, programName } from '../../core/processes/helperPrograms.ts';
import { type ProgramOutcome, runProgram } from '../../core/processes/runProgram.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';
import { CONVERSION_FAILED, FFMPEG_MISSING } from '../transcriptionFailure.ts';

interface Surroundings {
  platform?: NodeJS.Platform;
  arch?: NodeJS.Architecture;
  folders?: ApplicationFolders;
  environment?: Environment;
  systemLocations?: readonly string[];
  logger?: Logger;
}

const SYSTEM_LOCATIONS: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  darwin: ['/opt/homebrew/bin/ffmpeg', '/usr/local/bin/ffmpeg'],
  win32: ['C:\\ffmpeg\\bin\\ffmpeg.exe'],
};
const UNIX_LOCATIONS = ['/usr/bin/ffmpeg', '/usr/local/bin/ffmpeg'];

export const bundledFFmpegName = (platform?: NodeJS.Platform, arch?: NodeJS.Architecture): string =>
  programName(`ffmpeg-${platformToken(platform, arch)}`, platform);

/** Where the application's own build of ffmpeg may lie. */
export const bundledFFmpegCandidates = ({ platform, arch, folders }: Surroundings = {}): string[] =>
  binFolders(folders).map((folder) => join(folder, bundledFFmpegName(platform, arch)));

/** The application's own build, else the system's usual places, else the search path. */
export function findFFmpeg(surroundings: Surroundings = {}): string | null {
  const { platform = process.platform, environment = process.env, logger = silentLogger } = surroundings;
  const candidates = bundledFFmpegCandidates(surroundings);
  const own = candidates.find(becomesExecutable);
  if (own) return own;
  logger.debug('Bundled FFmpeg not available', { candidates }, 'ffmpeg');

  const { systemLocations = SYSTEM_LOCATIONS[platform] ?? UNIX_LOCATIONS } = surroundings;
  const found =
    systemLocations.find((path) => existsSync(path)) ??
    searchPath(environment.PATH, platform)
      .map((folder) => join(folder, programName('ffmpeg', platform)))
      .find(mayExecute);
  if (!found) logger.debug('FFmpeg not found', undefined, 'ffmpeg');
  return found ?? null;
}

const searchPath = (path = '', platform: NodeJS.Platform): string[] =>
  path
    .split(platform === 'win32' ? ';' : ':')
    .map((folder) => folder.replace(/^"|"$/g, ''))
    .filter(Boolean);

let cached: string | null = null;

/** Only a find is remembered, so an ffmpeg installed meanwhile is found by the next call. */
export function getFFmpegPath(logger?: Logger): string | null {
  cached ??= findFFmpeg(logger && { logger });
  return cached;
}
export function clearCache(): void {
  cached = null;
}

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

const NOT_IN_THIS_INSTALL =
  'FFmpeg not found - the bundled FFmpeg is missing from this install and no system FFmpeg was found on PATH; reinstalling Orvane should fix this';

/** Of one recording: nearly four hours. */
const MOST_SAMPLE_BYTES = 400 << 20;

const AUDIO_FORMATS = 'mp3,wav,w64,mov,matroska,ogg,flac,aac,mpeg,mpegts,avi,asf,aiff,caf,amr,ac3,au,wv,ape';

/** A file that came from outside. ffmpeg goes by content, and a playlist would have it read the user's other files. */
export const outsideInput = (path: string): string[] => ['-format_whitelist', AUDIO_FORMATS, '-i', path];

/**
 * For its samples. Telephones leave silence out of their recordings, and all that follows would come too early. ffmpeg also
 * takes it for damage, and gives up a file that is mostly silent.
 */
export const outsideSound = (path: string): string[] => [
  ...(/\.amr$/i.test(path) ? ['-max_error_rate', '1'] : []),
  ...outsideInput(path),
  ...['-af', 'aresample=async=1'],
];

/** Writes any audio file as WAV, by default in the shape that the local engines take. */
export function convertToWav(
  input: string,
  output: string,
  { sampleRate = 16_000, channels = 1, ...options }: WavOptions = {},
): Promise<void> {
  options.logger?.debug('Converting audio with FFmpeg', { input, output, sampleRate, channels }, 'ffmpeg');
  const shape = ['-ar', String(sampleRate), '-ac', String(channels), '-c:a', 'pcm_s16le'];
  return runFFmpegConversion([...outsideSound(input), ...shape], output, options);
}

/** Writes any audio file as a small MP3 that every cloud service accepts. */
export function convertToMp3(
  input: string,
  output: string,
  { audioBitrate = '64k', ...options }: Mp3Options = {},
): Promise<void> {
  options.logger?.debug('Re-encoding audio to MP3 with FFmpeg', { input, output, audioBitrate }, 'ffmpeg');
  const shape = ['-vn', '-c:a', 'libmp3lame', '-b:a', audioBitrate, '-ar', '16000', '-ac', '1'];
  return runFFmpegConversion([...outsideSound(input), ...shape], output, options);
}

/** Through memory alone: a dictation is to be heard on a full disk too, and leaves no copy there. */
export async function convertBufferToWav(
  audio: Uint8Array,
  { signal, logger = silentLogger }: ConversionOptions = {},
): Promise<Uint8Array> {
  const ffmpeg = getFFmpegPath(logger);
  if (!ffmpeg) throw codedError(NOT_IN_THIS_INSTALL, FFMPEG_MISSING);
  const args = [...outsideInput('pipe:0'), '-ar', '16000', '-ac', '1', '-f', 's16le', 'pipe:1'];
  const outcome = await runProgram(ffmpeg, args, {
    signal,
    input: audio,
    encoding: 'latin1',
    outputLimit: MOST_SAMPLE_BYTES,
  });
  assertSuccess(outcome, 'FFmpeg', logger);
  const samples = Buffer.from(outcome.stdout, 'latin1');
  if (samples.length === 0) throw codedError('FFmpeg conversion produced empty output', CONVERSION_FAILED);
  if (samples.length >= MOST_SAMPLE_BYTES) throw codedError('The recording is too long', CONVERSION_FAILED);
  return pcm16ToWav(samples);
}

/** The audio as the local engines take it. Recordings of the windows are so already. */
export async function toEngineWav(audio: Uint8Array, options: ConversionOptions = {}): Promise<Uint8Array> {
  if (isPcm16Mono16kWav(audio)) return audio;
  if (!getFFmpegPath(options.logger)) {
    throw codedError(
      'FFmpeg not found - required for audio conversion. Please ensure FFmpeg is installed.',
      FFMPEG_MISSING,
    );
  }
  return convertBufferToWav(audio, options);
}

/** Joins the pieces of one recording end to end, whatever their rates, layouts and containers. */
export async function mergeAudioSegments(segments: readonly AudioSegment[]): Promise<Buffer> {
  const [first] = segments;
  if (!first) throw new Error('At least one audio segment is required');
  if (segments.length === 1) return Buffer.from(first.buffer);
  const ffmpeg = getFFmpegPath();
  if (!ffmpeg) throw codedError('FFmpeg not found - required for audio segment recovery', FFMPEG_MISSING);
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

async function runFFmpegConversion(
  args: readonly string[],
  output: string,
  { signal, logger = silentLogger }: ConversionOptions,
): Promise<void> {
  if (signal?.aborted) throw createAbortError('Audio conversion cancelled');
  const ffmpeg = getFFmpegPath(logger);
  if (!ffmpeg) throw codedError(NOT_IN_THIS_INSTALL, FFMPEG_MISSING);
  assertSuccess(await runProgram(ffmpeg, [...args, '-y', output], { signal }), 'FFmpeg', logger);
  const size = await stat(output).then(
    (file) => file.size,
    () => null,
  );
  if (size === null) throw codedError('FFmpeg conversion produced no output file', CONVERSION_FAILED);
  if (size === 0) throw codedError('FFmpeg conversion produced empty output file', CONVERSION_FAILED);
  logger.debug('FFmpeg conversion complete', { size }, 'ffmpeg');
}

/** Where the disk is full by the last of its output, it says so, ends with 0 and leaves a file that nobody can read. */
export const hasWrittenAll = ({ code, stderr }: Pick<ProgramOutcome, 'code' | 'stderr'>): boolean =>
  code === 0 && !/Error (writing trailer|closing file)/.test(stderr);

function assertSuccess(
  { ended, error, ...outcome }: ProgramOutcome,
  what: string,
  logger: Logger = silentLogger,
): void {
  if (ended === 'signal') throw createAbortError('Audio conversion cancelled');
  if (error) throw codedError(`FFmpeg process error: ${error.message}`, CONVERSION_FAILED);
  if (hasWrittenAll(outcome)) return;
  const { code, stderr } = outcome;
  const tail = stderr.slice(-500).trim();
  logger.debug('FFmpeg conversion failed', { code, tail }, 'ffmpeg');
  throw codedError(`${what} exited with code ${code}${tail && `: ${tail}`}`, CONVERSION_FAILED);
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
