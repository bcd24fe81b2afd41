import { existsSync, realpathSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { buildEngines } from '../../scripts/buildEngines.ts';

/**
 * Builds our engine programs, or those whose names begin with one of `only`, from today's sources into a folder of
 * resources. The service finds them there with `ORVANE_RESOURCES` set to that folder. Answers its `bin` folder.
 */
export async function installEngines(resources: string, ...only: string[]): Promise<string> {
  await buildEngines(resources, only.length > 0 ? only : undefined);
  const packages = join(resources, 'node_modules');
  if (!existsSync(packages))
    symlinkSync(realpathSync(join(import.meta.dirname, '../../node_modules')), packages);
  return join(resources, 'bin');
}
