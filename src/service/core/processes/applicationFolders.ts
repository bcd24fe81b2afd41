import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readBrandEnv } from '../../../shared/brand.ts';

export interface ApplicationFolders {
  /** The resources of an installed application; null when it runs from its source tree alone. */
  readonly resources: string | null;
  /** The folder that holds `package.json`. */
  readonly source: string;
}

/** Read at each call: `ORVANE_RESOURCES` names other resources than the installation's own. */
export const applicationFolders = (): ApplicationFolders => ({
  resources: readBrandEnv('RESOURCES', process.env) ?? ownResources,
  source: sourceFolder,
});

// The bundle lies at another depth than the source files.
const sourceFolder = nearestPackage(import.meta.dirname);

function nearestPackage(folder: string): string {
  const parent = dirname(folder);
  return existsSync(join(folder, 'package.json')) || parent === folder ? folder : nearestPackage(parent);
}

/** A shipped application comes without its sources. */
export const isPackaged = ({ source }: Pick<ApplicationFolders, 'source'> = applicationFolders()): boolean =>
  !existsSync(join(source, 'src'));

const ownResources = isPackaged({ source: sourceFolder }) ? join(sourceFolder, 'resources') : null;
