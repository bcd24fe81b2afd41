import { accessSync, chmodSync, constants, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import { type Logger, silentLogger } from '../../../shared/logger.ts';
import { type ApplicationFolders, applicationFolders } from './applicationFolders.ts';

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

/** Gives a program back the right to run, which unpacking it can lose. */
export const becomesExecutable = (path: string): boolean =>
  mayExecute(path) ||
  attempt(() => {
    if (!statSync(path).isFile()) return false;
    chmodSync(path, 0o755);
    return true;
  }, false);
