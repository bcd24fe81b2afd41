// Facts for diagnosing sound and transcription. They look at the disk at once, so they are gathered only while debug is on.

import { existsSync, readdirSync, statSync } from 'node:fs';
import { dirname, join, normalize } from 'node:path';
import type { Environment } from '../../../shared/brand.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { mayExecute } from '../processes/binaryResolver.ts';

const WINDOWS = process.platform === 'win32';

function describeFile(path: string) {
  try {
    const status = statSync(path);
    return {
      fileInfo: {
        size: status.size,
        isFile: status.isFile(),
        isExecutable: !WINDOWS && mayExecute(path),
        executableCheckSkipped: WINDOWS,
        permissions: status.mode.toString(8),
        modified: status.mtime,
      },
    };
  } catch (error) {
    return { statError: messageOf(error) };
  }
}

function describeFolder(path: string) {
  try {
    readdirSync(path);
    return { dirReadable: true };
  } catch (error) {
    return { dirReadable: false, dirError: messageOf(error) };
  }
}

const commonPlaces = (): string[] =>
  WINDOWS
    ? [
        join(process.env.ProgramFiles ?? 'C:\\Program Files', 'ffmpeg', 'bin', 'ffmpeg.exe'),
        'C:\\ffmpeg\\bin\\ffmpeg.exe',
      ]
    : ['/usr/local/bin/ffmpeg', '/opt/homebrew/bin/ffmpeg', '/usr/bin/ffmpeg'];

export function describeFFmpeg(
  context: string,
  ffmpegPath: string | undefined,
  bundled: readonly string[],
  further: Record<string, unknown> = {},
) {
  const exists = ffmpegPath !== undefined && existsSync(ffmpegPath);
  const candidates = [...(ffmpegPath ? [ffmpegPath] : []), ...bundled, ...commonPlaces()];
  return {
    context,
    ffmpegPath,
    exists,
    platform: process.platform,
    ...further,
    ...(exists && describeFile(ffmpegPath)),
    ...(ffmpegPath && describeFolder(dirname(ffmpegPath))),
    pathChecks: candidates.map((path) => ({ path, exists: existsSync(path), normalized: normalize(path) })),
  };
}

export function describeAudio(context: string, audio: unknown) {
  const facts = (audio ?? {}) as { type?: string; size?: number; constructor?: { name: string } };
  const bytes =
    audio instanceof ArrayBuffer ? new Uint8Array(audio) : audio instanceof Uint8Array ? audio : undefined;
  return {
    context,
    type: facts.type || 'unknown',
    size: facts.size ?? 0,
    constructor: (audio && facts.constructor?.name) || 'unknown',
    ...(bytes && {
      byteLength: bytes.byteLength,
      firstBytes: Array.from(bytes.subarray(0, 16), (byte) => byte.toString(16).padStart(2, '0')).join(' '),
    }),
  };
}

export interface ProcessOptions {
  cwd?: string;
  env?: Environment;
}

export function describeProcess(
  command: string,
  args: readonly string[],
  { cwd, env = {} }: ProcessOptions = {},
) {
  return {
    command,
    args,
    cwd: cwd ?? process.cwd(),
    env: {
      FFMPEG_PATH: env.FFMPEG_PATH,
      FFMPEG_EXECUTABLE: env.FFMPEG_EXECUTABLE,
      FFMPEG_BINARY: env.FFMPEG_BINARY,
      PATH_preview: env.PATH === undefined ? undefined : `${env.PATH.slice(0, 200)}...`,
    },
  };
}
