import { execFileSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, realpathSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';

/**
 * Packages that every Debian and Ubuntu of today has under these names, each with all that it needs itself. The graphics
 * drivers, the sound and the desktop's own libraries must be those of the system.
 */
const SHARED_PACKAGES = new Set(
  `libc6 libgcc-s1 libstdc++6 libgomp1 zlib1g libzstd1 libexpat1 libudev1 libdbus-1-3 libglib2.0-0 libasound2 libpulse0
  libogg0 libopus0 libcups2 libnspr4 libnss3 libgbm1 libdrm2 libatk1.0-0 libatk-bridge2.0-0 libatspi2.0-0 libcairo2
  libpango-1.0-0 libharfbuzz0b libfontconfig1 libfreetype6 liblcms2-2 libopenjp2-7 libx11-6 libxcb1 libxcomposite1
  libxdamage1 libxext6 libxfixes3 libxi6 libxkbcommon0 libxrandr2 libxtst6`.split(/\s+/),
);

const linesOf = (program: string, ...args: string[]) =>
  execFileSync(program, args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }).split('\n');

/** The libraries that a program names itself, and where this system has them. */
function librariesOf(program: string): string[] {
  const named = linesOf('objdump', '-p', program).flatMap((line) => /NEEDED +(\S+)/.exec(line)?.[1] ?? []);
  const found = linesOf('ldd', program).map((line) => /^\s*(\S+) => (.+?)( \(|$)/.exec(line) ?? []);
  return found.flatMap(([, name = '', path = '']) => {
    if (!named.includes(name)) return [];
    if (path === 'not found') throw new Error(`${program} needs ${name}, which this system lacks`);
    return path;
  });
}

/** Other packages may have a library of the same name for themselves. */
function packageOf(library: string): string {
  // A program may find it through a linked folder, which no package knows
  const file = realpathSync(library);
  const isIt = (path: string) => existsSync(path) && realpathSync(path) === file;
  const owner = linesOf('dpkg-query', '--search', `*/${basename(library)}`).find((line) =>
    isIt(line.slice(line.indexOf(': ') + 2)),
  );
  return owner?.replace(/:.*/, '') ?? '';
}

/** Debian 13 has given some packages another ending, and answers to the old name too. */
const plainName = (name: string) => name.replace(/t64$/, '');
const isShared = (name = '') => SHARED_PACKAGES.has(plainName(name));

export interface Libraries {
  /** What the system has to bring. */
  shared: string[];
  /** Those whose libraries came along. */
  own: string[];
}

/**
 * Copies the libraries that other releases lack, or have in another version, into the tree's `lib`, and has the programs
 * find them there. Answers the packages of all.
 */
export function bringLibraries(tree: string, programs: readonly string[]): Libraries {
  const folder = join(tree, 'lib');
  const owners = new Map<string, string>();
  mkdirSync(folder);
  const open = [...programs];
  for (let program = open.pop(); program !== undefined; program = open.pop()) {
    const outside = librariesOf(program).filter((library) => !library.startsWith(tree));
    for (const library of outside) {
      if (owners.has(library)) continue;
      owners.set(library, packageOf(library));
      if (isShared(owners.get(library))) continue;
      const copy = join(folder, basename(library));
      copyFileSync(library, copy);
      open.push(copy);
    }
    if (outside.some((library) => !isShared(owners.get(library))))
      execFileSync('patchelf', ['--add-rpath', `$ORIGIN/${relative(dirname(program), folder)}`, program]);
  }
  const packages = [...new Set(owners.values())].sort();
  return {
    shared: packages.filter(isShared).map(plainName),
    own: packages.filter((name) => !isShared(name)),
  };
}
