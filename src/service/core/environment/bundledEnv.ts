import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Environment } from '../../../shared/brand.ts';
import { applicationFolders } from '../processes/applicationFolders.ts';
import { parseEnvironment } from './environmentFile.ts';

/** Where the settings lie that a build comes with, the source tree's before an installation's. */
export function bundledEnvPaths({ source, resources } = applicationFolders()): string[] {
  return [source, ...(resources === null ? [] : [resources])].map((folder) => join(folder, '.env'));
}

/** The settings of the first file that exists. They stay out of the process environment, which children inherit. */
export function readBundledEnv(paths: readonly string[]): Environment {
  for (const path of paths) {
    try {
      if (existsSync(path)) return Object.fromEntries(parseEnvironment(readFileSync(path, 'utf8')));
    } catch {} // One that cannot be read counts as missing
  }
  return {};
}
