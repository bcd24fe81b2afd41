import { execFileSync } from 'node:child_process';
import { basename } from 'node:path';

/**
 * Packages that every Debian and Ubuntu of today has under these names, each with all that it needs itself. The graphics
 * drivers, the sound and the desktop's own libraries must be those of the system.
 */
const SHARED_PACKAGES = [
  ...['libc6', 'libgcc-s1', 'libstdc++6', 'zlib1g', 'libexpat1', 'libudev1', 'libdbus-1-3', 'libglib2.0-0'],
  ...['libasound2', 'libpulse0', 'libcups2', 'libnspr4', 'libnss3', 'libgbm1', 'libdrm2'],
  ...['libatk1.0-0', 'libatk-bridge2.0-0', 'libatspi2.0-0', 'libgtk-3-0'],
  ...['libcairo2', 'libpango-1.0-0', 'libharfbuzz0b', 'libfontconfig1', 'libfreetype6'],
  ...[
    'libx11-6',
    'libxcb1',
    'libxcomposite1',
    'libxdamage1',
    'libxext6',
    'libxfixes3',
    'libxi6',
    'libxkbcommon0',
  ],
  ...['libxrandr2', 'libxtst6'],
] as const;

const run = (program: string, ...args: string[]) => execFileSync(program, args, { encoding: 'utf8' });

/** The libraries that a program names itself, and where this system has them. */
function librariesOf(program: string): string[] {
  const named = new Set(
    Array.from(run('objdump', '-p', program).matchAll(/NEEDED +(\S+)/g), ([, name]) => name),
  );
  const places = Array.from(run('ldd', program).matchAll(/^\s*(\S+) => (\/\S+)/gm), ([, name, path]) => ({
    name,
    path,
  }));
  return places.filter(({ name }) => named.has(name)).map(({ path }) => path ?? '');
}

/** Debian 13 has given some packages another ending, and answers to the old name too. */
function packageOf(library: string): string {
  const [owner = ''] = run('sh', '-c', 'dpkg -S "$(readlink -f "$1")" || dpkg -S "$1"', 'sh', library).split(
    ':',
  );
  return owner.replace(/t64$/, '');
}

export interface Libraries {
  /** Files that other releases lack, or have in another version. */
  own: string[];
  /** What the system has to bring. */
  packages: string[];
}

/** Whose libraries come along is decided by their package; the needs of a shared one are its own concern. */
export function librariesFor(programs: readonly string[]): Libraries {
  const own = new Map<string, string>();
  const packages = new Set<string>();
  const open = [...programs];
  for (let program = open.pop(); program !== undefined; program = open.pop()) {
    for (const library of librariesOf(program)) {
      const owner = packageOf(library);
      if ((SHARED_PACKAGES as readonly string[]).includes(owner)) packages.add(owner);
      else if (!own.has(basename(library))) {
        own.set(basename(library), library);
        open.push(library);
      }
    }
  }
  return { own: [...own.values()].sort(), packages: [...packages].sort() };
}
