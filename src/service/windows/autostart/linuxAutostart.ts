import { existsSync } from 'node:fs';
import { copyFile, mkdir, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type Environment, PRODUCT_SLUG } from '../../../shared/brand.ts';
import { replaceFile } from '../../core/files/replaceFile.ts';
import { buildDesktopFileContents, execValue, isEnabledEntry, parseDesktopEntry } from './desktopEntry.ts';

export interface LinuxAutostartNeeds {
  /** What the entry starts. */
  command: readonly string[];
  env: Environment;
  home: string;
  /** The icon that came with the program. */
  icon: string | null;
}

const ICON_PLACE = `icons/hicolor/256x256/apps/${PRODUCT_SLUG}.png`;

/** The file that has the desktop start the application at login. It alone keeps the user's choice. */
export class LinuxAutostart {
  readonly desktopFilePath: string;
  readonly #needs: LinuxAutostartNeeds;

  constructor(needs: LinuxAutostartNeeds) {
    const { env, home } = needs;
    this.#needs = needs;
    this.desktopFilePath = join(
      env.XDG_CONFIG_HOME || join(home, '.config'),
      'autostart',
      `${PRODUCT_SLUG}.desktop`,
    );
  }

  async isAutostartEnabled(): Promise<boolean> {
    return (await this.#readEnabled()) !== null;
  }

  /** Turning it on also brings back an entry that a desktop tool has switched off. */
  async setAutostartEnabled(enabled: boolean): Promise<void> {
    if (!enabled) return rm(this.desktopFilePath, { force: true });
    const iconName = (await this.#provideIcon()) ? PRODUCT_SLUG : undefined;
    const entry = buildDesktopFileContents(this.#needs.command, iconName);
    await replaceFile(this.desktopFilePath, entry, { mode: 0o644 });
  }

  /** Follows a program that was moved or renamed. Answers whether it had to; a disabled entry is left alone. */
  async syncAutostartEntry(): Promise<boolean> {
    const { command, env } = this.#needs;
    if (env.NODE_ENV === 'development') return false;
    const entry = await this.#readEnabled();
    if (!entry || entry.get('Exec') === execValue(command)) return false;
    await this.setAutostartEnabled(true);
    return true;
  }

  async #readEnabled(): Promise<ReadonlyMap<string, string> | null> {
    const text = await readFile(this.desktopFilePath, 'utf8').catch(() => null);
    const entry = text === null ? null : parseDesktopEntry(text);
    return entry && isEnabledEntry(entry) ? entry : null;
  }

  /** Only decoration, so a failure costs no more than the icon. */
  async #provideIcon(): Promise<boolean> {
    const { env, home, icon } = this.#needs;
    const ownFolder = env.XDG_DATA_HOME || join(home, '.local/share');
    const systemFolders = (env.XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':').filter(Boolean);
    if ([ownFolder, ...systemFolders].some((folder) => existsSync(join(folder, ICON_PLACE)))) return true;
    if (!icon) return false;
    const copy = join(ownFolder, ICON_PLACE);
    try {
      await mkdir(dirname(copy), { recursive: true });
      await copyFile(icon, copy);
      return true;
    } catch {
      return false;
    }
  }
}
