import { existsSync } from 'node:fs';
import { join } from 'node:path';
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
