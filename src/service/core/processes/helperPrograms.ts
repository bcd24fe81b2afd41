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
