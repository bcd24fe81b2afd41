import { accessSync, constants, existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import { type Logger, silentLogger } from '../../../shared/logger.ts';
import { type ApplicationFolders, applicationFolders } from './applicationFolders.ts';

/** How names of helper programs tell the machine they were built for: `whisper-server-linux-x64`. */
export const platformToken = (platform: NodeJS.Platform = process.platform, arch = process.arch): string =>
  `${platform}-${arch}`;
export const programName = (name: string, platform: NodeJS.Platform = process.platform): string =>
  platform === 'win32' ? `${name}.exe` : name;

/** Where programs that come with the application lie, an installation's own before the source tree's. */
export const binFolders = ({ resources, source }: ApplicationFolders = applicationFolders()): string[] => [
  ...(resources === null ? [] : [join(resources, 'bin')]),
  join(source, 'resources', 'bin'),
];

/** The servers' lookup: the first file of these names whose metadata can be read, folder by folder. */
export const resolveBinaryPath = (
  names: string | readonly string[],
  folders: ApplicationFolders = applicationFolders(),
): string | null =>
  binFolders(folders)
    .flatMap((folder) => [names].flat().map((name) => join(folder, name)))
    .find((path) => existsSync(path)) ?? null;

/** Where a native helper may lie, the source tree first. */
export function helperPlaces(name: string, { resources, source }: ApplicationFolders): string[] {
  const places = [join(source, 'resources', 'bin'), join(source, 'resources')];
  if (resources !== null) {
    places.push(resources, join(resources, 'bin'), join(resources, 'resources'));
    places.push(join(resources, 'resources', 'bin'));
  }
  return places.map((place) => join(place, name));
}

/** The native helpers' lookup: only files that may be executed. */
export function resolveBundledBinary(
  name: string,
  scope: string,
  {
    logger = silentLogger,
    folders = applicationFolders(),
  }: { logger?: Logger; folders?: ApplicationFolders } = {},
): string | null {
  const path = helperPlaces(name, folders).find(mayExecute) ?? null;
  if (path !== null) logger.info('Resolved binary', { name, path }, scope);
  return path;
}

export const mayExecute = (path: string): boolean =>
  attempt(() => {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  }, false);
