// Facts for diagnosing ffmpeg. They look at the disk at once, so they are gathered only while debug is on.

import { existsSync, readdirSync, statSync } from 'node:fs';
import { dirname, join, normalize } from 'node:path';
import { messageOf } from '../../../shared/messageOf.ts';
import { mayExecute } from '../processes/binaryResolver.ts';

const WINDOWS = process.platform === 'win32';

/**
 * A failed look becomes part of the record, so a file that vanishes after the check for existence
 * does not make the logging call throw.
 */
function describeFile(path: string) {
  try {
    const status = statSync(path);
    // `permissions` is the whole mode in octal, file type included: a regular file with rwxr-xr-x
    // gives 100755. On Windows `isExecutable` is false without a test, which
    // `executableCheckSkipped` tells.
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

/**
 * Lists the folder only to learn whether that works; the names are dropped.
 */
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
  // The given path comes first, then the bundled ones, then the usual places. A path that occurs
  // twice is checked twice.
  const candidates = [...(ffmpegPath ? [ffmpegPath] : []), ...bundled, ...commonPlaces()];
  // The order of the spreads decides: `further` may replace `exists` or `platform`, but facts
  // about the file and folder and `pathChecks` come later and win. Without a path the folder's
  // facts are left out.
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
