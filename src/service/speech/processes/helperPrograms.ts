import { accessSync, constants, statSync } from 'node:fs';
import { join } from 'node:path';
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
    .find(isReadable) ?? null;

/** The native helpers' lookup: the source tree first, and only files that may be executed. */
export function resolveBundledBinary(
  name: string,
  scope: string,
  {
    logger = silentLogger,
    folders = applicationFolders(),
  }: { logger?: Logger; folders?: ApplicationFolders } = {},
): string | null {
  const { resources, source } = folders;
  const places = [join(source, 'resources', 'bin'), join(source, 'resources')];
  if (resources !== null) places.push(resources, join(resources, 'bin'), join(resources, 'resources', 'bin'));
  const path = places.map((place) => join(place, name)).find(isExecutable) ?? null;
  if (path !== null) logger.info('Resolved binary', { name, path }, scope);
  return path;
}

const succeeds = (attempt: () => unknown): boolean => {
  try {
    attempt();
    return true;
  } catch {
    return false;
  }
};
const isReadable = (path: string) => succeeds(() => statSync(path));
const isExecutable = (path: string) =>
  succeeds(() => {
    if (!statSync(path).isFile()) throw new Error('Not a file');
    accessSync(path, constants.X_OK);
  });
