import { chmodSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Environment } from '../../../shared/brand.ts';
import { type Logger, silentLogger } from '../../../shared/logger.ts';
import type { ApplicationFolders } from '../../core/processes/applicationFolders.ts';
import { binFolders, mayExecute, platformToken, programName } from '../../core/processes/helperPrograms.ts';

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

/** Where the application's own build of ffmpeg may lie. */
export const bundledFFmpegCandidates = ({ platform, arch, folders }: Surroundings = {}): string[] =>
  binFolders(folders).map((folder) =>
    join(folder, programName(`ffmpeg-${platformToken(platform, arch)}`, platform)),
  );

/** The application's own build, else the system's usual places, else the search path. */
export function findFFmpeg(surroundings: Surroundings = {}): string | null {
  const { platform = process.platform, environment = process.env, logger = silentLogger } = surroundings;
  const bundled = bundledFFmpegCandidates(surroundings);
  const own = bundled.find(
    (path) => existsSync(path) && (mayExecute(path) || becomesExecutable(path, logger)),
  );
  if (own) return own;
  logger.debug('Bundled FFmpeg not available', { candidates: bundled }, 'ffmpeg');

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

function becomesExecutable(path: string, logger: Logger): boolean {
  try {
    chmodSync(path, 0o755);
    return true;
  } catch (error) {
    logger.warn('Failed to chmod FFmpeg', { path, error: String(error) }, 'ffmpeg');
    return false;
  }
}

let cached: string | null = null;

/** Only a find is remembered, so an ffmpeg installed meanwhile is found by the next call. */
export function getFFmpegPath(logger?: Logger): string | null {
  cached ??= findFFmpeg(logger && { logger });
  return cached;
}
export function clearCache(): void {
  cached = null;
}
