import { posix, win32 } from 'node:path';
import type { Environment } from '../../../../shared/brand.ts';
import type { Platform } from '../../../../shared/platform.ts';

/** Who the user is to the system. */
export interface Account {
  platform: Platform;
  homedir: string;
  env: Environment;
}

const EXPORT_LINE = 'export PATH="$HOME/.local/bin:$PATH"';

/** As they are written, blank ones too. A semicolon in double quotes is part of its entry. */
function splitWindowsPath(path: string): string[] {
  const entries = [''];
  for (const [piece] of path.matchAll(/"[^"]*"?|;|[^";]+/g))
    entries.push(piece === ';' ? '' : entries.pop() + piece);
  return entries;
}

function normalizeDir(entry: string, { platform, homedir, env }: Account): string {
  const dir = entry.trim().replace(/^"(.*)"$/s, '$1');
  if (platform !== 'win32') {
    return posix
      .normalize(dir.replace(/^(~|\$HOME|\$\{HOME\})(?=\/|$)/, () => homedir))
      .replace(/(?<=.)\/+$/, '');
  }
  const variable = (name: string) =>
    Object.entries(env).find(([key]) => key.toLowerCase() === name.toLowerCase())?.[1];
  const expanded = dir.replace(/%([^%]+)%/g, (written, name) => variable(name) ?? written);
  return win32.normalize(expanded).replace(/\\+$/, '').toLowerCase();
}

const names = (dir: string, account: Account) => (entry: string) =>
  entry.trim() !== '' && normalizeDir(entry, account) === normalizeDir(dir, account);

export const isDirOnPath = (dir: string, path: string, account: Account): boolean =>
  (account.platform === 'win32' ? splitWindowsPath(path) : path.split(':')).some(names(dir, account));

export function withDirOnUserPath(dir: string, path: string, account: Account): string {
  if (isDirOnPath(dir, path, account)) return path;
  return path === '' || path.endsWith(';') ? path + dir : `${path};${dir}`;
}

/** Every other entry stays byte for byte. */
export const withoutDirOnUserPath = (dir: string, path: string, account: Account): string =>
  splitWindowsPath(path)
    .filter((entry) => !names(dir, account)(entry))
    .join(';');

/** What the user adds to which file, so that a terminal finds the command. */
export function pathHint({ platform, env }: Account): { file: string; line: string } | null {
  if (platform === 'win32') return null;
  const shell = posix.basename(env.SHELL ?? '');
  if (shell === 'fish') return { file: '~/.config/fish/config.fish', line: 'fish_add_path $HOME/.local/bin' };
  if (shell === 'bash')
    return { file: platform === 'darwin' ? '~/.bash_profile' : '~/.bashrc', line: EXPORT_LINE };
  return { file: shell === 'zsh' ? '~/.zshrc' : '~/.profile', line: EXPORT_LINE };
}
