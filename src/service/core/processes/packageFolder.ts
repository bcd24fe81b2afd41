import { existsSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { type ApplicationFolders, applicationFolders } from './applicationFolders.ts';

/** Leads to the installation that the next start runs. */
export const NEWEST_INSTALLATION = 'current';

/**
 * The folder of the installations that run, if this is one of a package's. Each holds links to the package's files, so that
 * it stays whole when an update replaces those.
 */
export function installationsFolder(
  { source }: Pick<ApplicationFolders, 'source'> = applicationFolders(),
): string | null {
  const folder = dirname(source);
  return basename(folder) === 'running' && existsSync(join(folder, NEWEST_INSTALLATION)) ? folder : null;
}

/** Where others find a file of the application later: what runs is gone after an update. */
export function lastingPath(
  path: string,
  folders: Pick<ApplicationFolders, 'source'> = applicationFolders(),
): string {
  const installations = installationsFolder(folders);
  const inside = relative(folders.source, path);
  return installations && !inside.startsWith('..') ? join(installations, '..', inside) : path;
}
