import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Environment } from '../../../shared/brand.ts';
import { runProgram } from '../../core/processes/runProgram.ts';

/** What the CUDA build of the server takes from the system. A driver alone does not bring them. */
const CUDA_RUNTIME_LIBS = ['libcudart.so.12', 'libcublas.so.12', 'libcublasLt.so.12'] as const;
const TOOLKIT_ROOTS = ['/usr/local', '/opt'];
const TOOLKIT_LIB_DIRS = ['lib64', 'targets/x86_64-linux/lib'];
/** The program is not on everybody's search path. */
const LDCONFIG = ['ldconfig', '/sbin/ldconfig', '/usr/sbin/ldconfig'];
const TIMEOUT_MS = 5000;

export interface CudaRuntime {
  missing: string[];
  /** Folders that the system's loader has to be told of. */
  extraLibraryDirs: string[];
}

interface Surroundings {
  environment?: Environment;
  toolkitRoots?: readonly string[];
}

/** Looks for the CUDA 12 libraries where the loader finds them, then in toolkits that it does not know. */
export async function findCudaRuntime({
  environment = process.env,
  toolkitRoots = TOOLKIT_ROOTS,
}: Surroundings = {}): Promise<CudaRuntime> {
  const known = parseLdconfigCache(await readLoaderCache());
  const searched = (environment.LD_LIBRARY_PATH ?? '').split(':').filter(Boolean);
  const toolkits = await toolkitLibraryDirs(toolkitRoots);
  const extra = new Set<string>();
  const missing = CUDA_RUNTIME_LIBS.filter((library) => {
    const isIn = (folder: string) => existsSync(join(folder, library));
    if (known.has(library) || searched.some(isIn)) return false;
    const toolkit = toolkits.find(isIn);
    if (toolkit) extra.add(toolkit);
    return !toolkit;
  });
  return { missing, extraLibraryDirs: missing.length > 0 ? [] : [...extra] };
}

async function readLoaderCache(): Promise<string> {
  for (const program of LDCONFIG) {
    const { code, stdout } = await runProgram(program, ['-p'], { timeoutMs: TIMEOUT_MS });
    if (code === 0) return stdout;
  }
  return '';
}

/** The libraries that the system's loader lists. */
const parseLdconfigCache = (listing: string): Set<string> =>
  new Set([...listing.matchAll(/^\s*(\S+\.so[.\d]*)\s+\(/gm)].map(([, name = '']) => name));

/** The library folders of installed toolkits, the newest toolkit first. */
async function toolkitLibraryDirs(roots: readonly string[]): Promise<string[]> {
  const folders: string[] = [];
  for (const root of roots) {
    const names = await readdir(root).catch(() => []);
    const toolkits = names
      .filter((name) => /^cuda(-12(\.\d+)*)?$/.test(name))
      .sort((one, other) => other.localeCompare(one, 'en', { numeric: true }));
    folders.push(...toolkits.flatMap((name) => TOOLKIT_LIB_DIRS.map((folder) => join(root, name, folder))));
  }
  return folders.filter((folder) => existsSync(folder));
}
