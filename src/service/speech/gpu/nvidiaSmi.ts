import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Environment } from '../../../shared/brand.ts';
import type { GpuDevice, GpuInfo } from '../../../shared/bridge/localSpeechRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { runProgram } from '../../core/processes/runProgram.ts';

const TIMEOUT_MS = 5000;
const WINDOWS_PROGRAM = 'nvidia-smi.exe';
/** The lowest that the CUDA build of the server has code for. On an older card it dies in the first transcription. */
const MIN_CUDA_COMPUTE_CAP = 6.1;

export interface Machine {
  platform: NodeJS.Platform;
  environment: Environment;
  logger: Logger;
}

export interface NvidiaSmi {
  smiPath: string;
  source: 'path' | 'system32' | 'driverstore';
}

export const queryNvidiaSmi = (path: string, fields: string) =>
  runProgram(path, [`--query-gpu=${fields}`, '--format=csv,noheader,nounits'], { timeoutMs: TIMEOUT_MS });

/** Drivers on Windows do not always put their program on the search path. */
export async function resolveNvidiaSmiPath({
  platform,
  environment,
  logger,
}: Machine): Promise<NvidiaSmi | null> {
  const { ended } = await queryNvidiaSmi('nvidia-smi', 'name');
  // One that hangs or refuses is there all the same.
  if (ended !== 'not-started') return { smiPath: 'nvidia-smi', source: 'path' };
  if (platform !== 'win32') return null;
  logger.debug('nvidia-smi not on PATH, trying System32');
  const system = join(environment.SystemRoot || 'C:\\Windows', 'System32');
  const smiPath = join(system, WINDOWS_PROGRAM);
  if (existsSync(smiPath)) return { smiPath, source: 'system32' };
  try {
    const newest = await newestDriversProgram(join(system, 'DriverStore', 'FileRepository'));
    return newest ? { smiPath: newest, source: 'driverstore' } : null;
  } catch (failure) {
    logger.debug('DriverStore scan for nvidia-smi failed', { error: String(failure) });
    return null;
  }
}

/** Several generations of the driver can lie there; the newest is the one in use. */
async function newestDriversProgram(repository: string): Promise<string | undefined> {
  const drivers = (await readdir(repository)).filter((name) => /^nv/i.test(name));
  const programs = drivers.map((name) => join(repository, name, WINDOWS_PROGRAM)).filter(existsSync);
  const dated = await Promise.all(
    programs.map(async (path) => ({ path, changedAt: (await stat(path)).mtimeMs })),
  );
  return dated.sort((one, other) => other.changedAt - one.changedAt)[0]?.path;
}

const rowsOf = (output: string): string[][] =>
  output
    .trim()
    .split('\n')
    .map((line) => line.split(',').map((field) => field.trim()));

/** Reads name, driver, memory and, where the driver tells it, compute capability of the first card. */
export function parseNvidiaSmiGpuInfo(output: string): GpuInfo {
  const [gpuName, driverVersion, memory, capability] = rowsOf(output)[0] ?? [];
  if (!gpuName || driverVersion === undefined || memory === undefined) return { hasNvidiaGpu: false };
  const vramMb = Number.parseInt(memory, 10);
  const computeCap = Number.parseFloat(capability ?? '');
  return {
    hasNvidiaGpu: true,
    gpuName,
    driverVersion,
    ...(vramMb > 0 && { vramMb }),
    ...(Number.isFinite(computeCap) && { computeCap }),
    cudaSupported: computeCap >= MIN_CUDA_COMPUTE_CAP,
  };
}

/** Reads index, identifier, name and memory of every card. */
export const parseNvidiaSmiGpuList = (output: string): GpuDevice[] =>
  rowsOf(output)
    .map(([index = '', uuid = '', name, memory = '']) => ({
      index: Number.parseInt(index, 10),
      uuid,
      name: name || 'Unknown GPU',
      vramMb: Number.parseInt(memory, 10) || 0,
    }))
    .filter(({ index }) => Number.isInteger(index));
