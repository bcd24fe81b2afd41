import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { applicationFolders } from '../core/processes/applicationFolders.ts';

/** One form of the product's icon, an installation's own before the source tree's. `icon.png` has 256 by 256 pixels. */
export function findApplicationIcon(
  fileName = 'icon.png',
  { resources, source } = applicationFolders(),
): string | null {
  const installed = resources ? [join(resources, 'src/assets'), join(resources, 'assets')] : [];
  const places = [...installed, join(source, 'src/assets')].map((folder) => join(folder, fileName));
  return places.find((place) => existsSync(place)) ?? null;
}
