import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join, win32 } from 'node:path';
import { type Environment, PRODUCT_NAME, PRODUCT_SLUG, readBrandEnv } from '../../../shared/brand.ts';
import { pathHasProblematicChars } from '../../core/processes/safeTempDir.ts';
import { migrateLegacyModelDirs } from './migrateLegacyModelDirs.ts';

interface Surroundings {
  platform: NodeJS.Platform;
  environment: Environment;
  home: string;
  createFolder(path: string): void;
}

/** Chooses the folder under which models are kept. `home` is where they are kept unless something moves them. */
export function chooseCacheRoot(surroundings: Surroundings): { home: string; root: string } {
  const { platform } = surroundings;
  const home = (platform === 'win32' ? win32.join : join)(surroundings.home, '.cache', PRODUCT_SLUG);
  const preferred = preferredRoot(surroundings) ?? home;
  // The native servers on Windows cannot open models in such folders.
  const unusable = platform === 'win32' && pathHasProblematicChars(preferred);
  return { home, root: unusable ? (plainRoot(surroundings) ?? home) : preferred };
}

function preferredRoot({ platform, environment }: Surroundings): string | null {
  const chosen = readBrandEnv('CACHE_ROOT', environment);
  if (chosen) return chosen;
  const { USERPROFILE, XDG_CACHE_HOME } = environment;
  if (platform === 'win32' && USERPROFILE && win32.isAbsolute(USERPROFILE)) {
    return win32.join(USERPROFILE, '.cache', PRODUCT_SLUG);
  }
  if (platform === 'linux' && XDG_CACHE_HOME && isAbsolute(XDG_CACHE_HOME)) {
    return join(XDG_CACHE_HOME, PRODUCT_SLUG);
  }
  return null;
}

function plainRoot({ environment, createFolder }: Surroundings): string | null {
  const bases = [environment.ProgramData || 'C:\\ProgramData', `${environment.SystemDrive || 'C:'}\\`];
  for (const base of bases) {
    const folder = win32.join(base, PRODUCT_NAME, 'cache');
    if (pathHasProblematicChars(folder)) continue;
    try {
      createFolder(folder);
      return folder;
    } catch {}
  }
  return null;
}

/** The folder under which models are kept. Moves the models there that still lie in the home folder's cache. */
export function getCacheRoot(): string {
  const { home, root } = chooseCacheRoot({
    platform: process.platform,
    environment: process.env,
    home: homedir(),
    createFolder: (path) => mkdirSync(path, { recursive: true }),
  });
  return root === home || migrateLegacyModelDirs(home, root) ? root : home;
}

/** The folder of the small English recogniser, while it takes the whisper server's place on a machine without models. */
export const smallRecogniserFolder = (): string | undefined => readBrandEnv('SMALL_RECOGNISER', process.env);

/** Not created here. */
export const getModelsDirForService = (service: string): string =>
  join((service === 'whisper' && smallRecogniserFolder()) || getCacheRoot(), `${service}-models`);
