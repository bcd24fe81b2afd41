import { basename, dirname, relative, win32 } from 'node:path';
import type { Environment } from '../../../../shared/brand.ts';
import { runProgram } from '../../processes/runProgram.ts';
import { TIMEOUTS } from '../../processes/stopProcess.ts';

interface Machine {
  platform?: NodeJS.Platform;
  arch?: string;
  environment?: Environment;
}

/** Windows has a `tar` of its own, which a 32-bit process on a 64-bit system sees under another name. */
export function resolveSystemTarExecutable({
  platform = process.platform,
  arch = process.arch,
  environment = process.env,
}: Machine = {}): string {
  if (platform !== 'win32') return 'tar';
  const { SystemRoot, SYSTEMROOT, WINDIR, windir, PROCESSOR_ARCHITEW6432 } = environment;
  const windows = SystemRoot || SYSTEMROOT || WINDIR || windir || 'C:\\Windows';
  const system = arch === 'ia32' && PROCESSOR_ARCHITEW6432 ? 'Sysnative' : 'System32';
  return win32.join(windows, system, 'tar.exe');
}

function flagsFor(archive: string): string {
  if (/\.(tar\.bz2|tbz2)$/i.test(archive)) return '-xjf';
  // Any other format is recognised, zip archives included.
  return /\.(tar\.gz|tgz)$/i.test(archive) ? '-xzf' : '-xf';
}

/** Unpacks an archive with the system's `tar`. */
export async function runSystemTar(
  archive: string,
  destination: string,
  { timeoutMs = TIMEOUTS.INSTALL, ...machine }: Machine & { timeoutMs?: number } = {},
): Promise<void> {
  const flags = flagsFor(archive);
  if (flags === '-xjf' && (machine.platform ?? process.platform) === 'win32') {
    throw new Error("Windows' tar can hang on a bzip2 archive");
  }
  // Some builds take the colon of a drive letter for the end of a host's name, so no path is absolute.
  const folder = dirname(archive);
  const { ended, code, error, stderr } = await runProgram(
    resolveSystemTarExecutable(machine),
    [flags, basename(archive), '-C', relative(folder, destination) || '.'],
    { cwd: folder, timeoutMs },
  );
  if (error) throw new Error(`Failed to start tar process: ${error.message}`);
  if (ended === 'timeout') throw new Error(`tar extraction timed out after ${timeoutMs}ms`);
  if (code !== 0) throw new Error(`tar extraction failed with code ${code}: ${stderr}`);
}
