import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { applicationFolders } from '../core/processes/applicationFolders.ts';

/** The product's icon as a PNG of 256 by 256 pixels, an installation's own before the source tree's. */
export function findApplicationIcon({ resources, source } = applicationFolders()): string | null {
  const installed = resources ? [join(resources, 'src/assets'), join(resources, 'assets')] : [];
  const places = [...installed, join(source, 'src/assets')].map((folder) => join(folder, 'icon.png'));
  return places.find((place) => existsSync(place)) ?? null;
}
