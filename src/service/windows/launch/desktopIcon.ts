import { existsSync } from 'node:fs';
import { copyFile, mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type Environment, PRODUCT_SLUG } from '../../../shared/brand.ts';

export interface DesktopFolders {
  env: Environment;
  home: string;
}

const ICON_PLACE = `icons/hicolor/256x256/apps/${PRODUCT_SLUG}.png`;

export const ownDataFolder = ({ env, home }: DesktopFolders): string =>
  env.XDG_DATA_HOME || join(home, '.local/share');

export const systemDataFolders = ({ env }: DesktopFolders): string[] =>
  (env.XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':').filter(Boolean);

/** The name by which entries find the icon. It is only decoration, so a failure costs no more than the icon. */
export async function provideIcon(folders: DesktopFolders, icon: string | null): Promise<string | undefined> {
  const own = ownDataFolder(folders);
  const places = [own, ...systemDataFolders(folders)].map((folder) => join(folder, ICON_PLACE));
  if (places.some((place) => existsSync(place))) return PRODUCT_SLUG;
  if (!icon) return undefined;
  const copy = join(own, ICON_PLACE);
  try {
    await mkdir(dirname(copy), { recursive: true });
    await copyFile(icon, copy);
    return PRODUCT_SLUG;
  } catch {
    return undefined;
  }
}
