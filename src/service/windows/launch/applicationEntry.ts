import { existsSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { APPLICATION_ID } from '../../../shared/brand.ts';
import { replaceFile } from '../../core/files/replaceFile.ts';
import { buildApplicationEntry, isUnchangedApplicationEntry } from './desktopEntry.ts';
import { type DesktopFolders, ownDataFolder, provideIcon, systemDataFolders } from './desktopIcon.ts';

export interface ApplicationEntryNeeds extends DesktopFolders {
  /** What the entry starts. */
  command: readonly string[];
  /** The icon that came with the program. */
  icon: string | null;
}

const ENTRY_PLACE = `applications/${APPLICATION_ID}.desktop`;

/**
 * Puts the application among those that the desktop knows. Its portals answer only to these, and its panels take their
 * names and icons from there. What a package has brought, or the user has changed, stays as it is.
 */
export async function provideApplicationEntry(needs: ApplicationEntryNeeds): Promise<void> {
  const { command, env, icon } = needs;
  if (env.NODE_ENV === 'development') return;
  const file = join(ownDataFolder(needs), ENTRY_PLACE);
  const written = await readFile(file, 'utf8').catch(() => null);
  const isInstalled = systemDataFolders(needs).some((folder) => existsSync(join(folder, ENTRY_PLACE)));
  if (written && !isUnchangedApplicationEntry(written)) return;
  // One from an earlier use of the sources would hide the package's, and start them in its place
  if (isInstalled) return rm(file, { force: true });
  const entry = buildApplicationEntry(command, await provideIcon(needs, icon));
  if (entry !== written) await replaceFile(file, entry, { mode: 0o644 });
}
