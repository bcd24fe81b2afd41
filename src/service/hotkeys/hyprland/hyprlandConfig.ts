/*
 * Works out which configuration file the compositor reads and in which of the two dialects, and
 * checks whether binds can be written there. An explicit path settles both at once. Otherwise the
 * running compositor is asked, and the files in its folder decide where its answer does not. The
 * result carries the dialect along, so whoever writes binds need not choose again.
 */
import { constants } from 'node:fs';
import { access, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, extname, join, resolve } from 'node:path';
import type { Environment } from '../../../shared/brand.ts';
import type { DesktopTools } from '../desktop/desktopTools.ts';
import { classic, type Dialect, lua } from './dialects.ts';

export interface HyprlandConfig {
  /** The user's own. */
  path: string;
  /** Ours, beside it. */
  bindsPath: string;
  dialect: Dialect;
}

export async function getHyprlandConfig(
  run: DesktopTools,
  environment: Environment,
): Promise<HyprlandConfig> {
  const { HYPRLAND_CONFIG, XDG_CONFIG_HOME, HOME = homedir() } = environment;
  // An explicit path is taken without asking the compositor: its ending alone picks the dialect,
  // so `my.LUA` is Lua and `my.conf` classic.
  if (HYPRLAND_CONFIG) {
    const path = resolve(HYPRLAND_CONFIG);
    return configAt(path, extname(path).toLowerCase() === '.lua' ? lua : classic);
  }
  const folder = join(XDG_CONFIG_HOME || join(HOME, '.config'), 'hypr');
  const information = await run('hyprctl', 'systeminfo').catch(() => '');
  const provider = /configProvider:\s*(\S+)/i.exec(information)?.[1]?.toLowerCase();
  // A clear answer wins over the files: with `hyprlang`, a `hyprland.lua` in the folder is
  // ignored. A failed call leaves `provider` undefined, and then that file decides.
  const readsLua =
    provider === 'lua' || (provider !== 'hyprlang' && (await exists(join(folder, lua.config))));
  const dialect = readsLua ? lua : classic;
  return configAt(join(folder, dialect.config), dialect);
}

/** Rejects with the reason why binds cannot outlast the session. */
export async function checkWritable({ path, bindsPath }: HyprlandConfig): Promise<void> {
  await checkFile(path);
  // The file of binds may be absent, in which case a writable folder is enough.
  if (await exists(bindsPath)) await checkFile(bindsPath);
  await access(dirname(bindsPath), constants.W_OK);
}

async function checkFile(path: string): Promise<void> {
  await access(path, constants.W_OK);
  if (!(await stat(path)).isFile()) throw new Error(`${path} is not a file`);
  // Its whole content is replaced at once, beside the file itself where the path is a link
  await access(dirname(await realpath(path)), constants.W_OK);
}

const configAt = (path: string, dialect: Dialect): HyprlandConfig => ({
  path,
  bindsPath: join(dirname(path), dialect.binds),
  dialect,
});

const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );
