import { realpathSync } from 'node:fs';
import { sep } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { Environment } from '../../../shared/brand.ts';
import { type ApplicationFolders, applicationFolders } from './applicationFolders.ts';

/**
 * The file that this program was started from, when that is an AppImage. Its variables reach every program that an
 * AppImage starts: a terminal that is one must not be taken for this application, and be replaced by an update.
 */
export function ownAppImage(
  env: Environment = process.env,
  { source }: Pick<ApplicationFolders, 'source'> = applicationFolders(),
): string | null {
  const { APPIMAGE, APPDIR } = env;
  if (!APPIMAGE) return null;
  const mounted = APPDIR && attempt(() => realpathSync(APPDIR), APPDIR);
  return !mounted || `${source}${sep}`.startsWith(`${mounted}${sep}`) ? APPIMAGE : null;
}
