/*
 * Checks the detection of graphics cards against small shell scripts that take the place of the
 * system's programs. Each test gets an empty folder, which is also the whole search path, and
 * installs there what its imaginary machine should have. The detection then runs those scripts as
 * real processes, so the queries, the parsing and the fallbacks are tested together. Vulkan and
 * card names need no programs and are tested on plain values.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { GraphicsAdapter } from '../../../shell/index.ts';
import { findCudaRuntime } from './cudaRuntimeLibs.ts';
import { GpuDetection, type GpuDetectionNeeds, isCudaCapableGpuName } from './gpuDetection.ts';
import { findVulkanGpu } from './vulkanDetection.ts';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-gpu-test-'));
  // With nothing else on the path, a real `nvidia-smi` or `ldconfig` is not picked up by name. The
  // scripts can therefore use only what the shell has built in, such as `echo` and `case`.
  vi.stubEnv('PATH', folder);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/** A program that stands in for one of the system's. */
function install(path: string, script: string): void {
  const program = join(folder, path);
  mkdirSync(dirname(program), { recursive: true });
  writeFileSync(program, `#!/bin/sh\n${script}\n`);
  chmodSync(program, 0o755);
}
const answering = (line: string) => `echo '${line}'`;
/**
 * By default a Linux machine with complete CUDA libraries and no adapters. Replacing
 * `findCudaRuntime` keeps the libraries of the machine that runs the tests out of the result.
 */
const detection = (needs: Partial<GpuDetectionNeeds> = {}) =>
  new GpuDetection({
    platform: 'linux',
    environment: { SystemRoot: folder },
    logger: silentLogger,
    graphics: async () => [],
    findCudaRuntime: async () => ({ missing: [], extraLibraryDirs: [] }),
    ...needs,
  });

describe('an NVIDIA card', () => {
  // The third row tells no memory and no capability, so both are absent from the expected record
  // instead of being zero.
  test.each([
    ['RTX 3060, 550.1, 12288, 8.6', { vramMb: 12_288, computeCap: 8.6, cudaSupported: true }],
    ['GTX 960, 550.1, 4096, 5.2', { vramMb: 4096, computeCap: 5.2, cudaSupported: false }],
    ['Old, 390.1, [N/A]', { cudaSupported: false }],
  ])('%s is read as it is told', async (line, expected) => {
    install('nvidia-smi', answering(line));
    const [gpuName, driverVersion] = line.split(', ');
    expect(await detection().detectNvidiaGpu()).toEqual({
      hasNvidiaGpu: true,
      gpuName,
      driverVersion,
      ...expected,
    });
  });

  test('of an old driver is asked for less, and only once', async () => {
    const count = join(folder, 'count');
    // The script fails with code 2 when its first argument asks for `compute_cap`, which forces
    // the second, shorter query. The name GTX 1080 would pass `isCudaCapableGpuName`, but that is
    // asked only of Windows' own list, so without a capability the card stays unsupported.
    install(
      'nvidia-smi',
      `echo x >> ${count}\ncase $1 in *compute_cap*) exit 2;; esac\necho 'GTX 1080, 1, 8192'`,
    );
    const gpus = detection();
    const [first, second] = await Promise.all([gpus.detectNvidiaGpu(), gpus.detectNvidiaGpu()]);
    expect(first).toMatchObject({ gpuName: 'GTX 1080', cudaSupported: false });
    // Identity, not equality: both calls were made before an answer came and must share one
    // promise.
    expect(second).toBe(first);
  });

  // Capability 8.6 would be enough by itself, as the first row above shows. The one missing
  // library turns the answer round and is named in it.
  test('without the libraries that the server needs is no use to it', async () => {
    install('nvidia-smi', answering('RTX 3060, 550.1, 12288, 8.6'));
    const missing = ['libcublasLt.so.12'];
    const gpus = detection({ findCudaRuntime: async () => ({ missing, extraLibraryDirs: [] }) });
    expect(await gpus.detectNvidiaGpu()).toMatchObject({ cudaSupported: false, cudaRuntimeMissing: missing });
  });

  test('on Windows is found through the newest driver, or by its name alone', async () => {
    const driver = (name: string) => `System32/DriverStore/FileRepository/${name}/nvidia-smi.exe`;
    install(driver('nv_old'), answering('Old, 1, 1, 7'));
    install(driver('NV_new'), answering('New, 1, 1, 7'));
    // Sets the old driver's file to one second after the epoch. Both files were written just now,
    // and their times alone might not tell them apart.
    utimesSync(join(folder, driver('nv_old')), 1, 1);
    expect(await detection({ platform: 'win32' }).detectNvidiaGpu()).toMatchObject({ gpuName: 'New' });

    // Without the driver folder the question falls through to PowerShell. It takes a new
    // detection, because the first one keeps its answer. The script's output also shows that other
    // adapters are skipped and blanks around the name are cut off.
    rmSync(join(folder, 'System32'), { recursive: true });
    install('powershell.exe', 'echo "Basic Display"; echo " NVIDIA GeForce RTX 3060 "');
    expect(await detection({ platform: 'win32' }).detectNvidiaGpu()).toEqual({
      hasNvidiaGpu: true,
      gpuName: 'NVIDIA GeForce RTX 3060',
      cudaSupported: true,
      detectionSource: 'wmi',
    });
  });

  test('can be chosen from a list', async () => {
    // A line that is no record is dropped, whereas a card with an identifier but no name or memory
    // stays in the list with substitutes.
    install('nvidia-smi', "echo '0, GPU-a, RTX 3060, 12288'; echo 'junk'; echo '1, GPU-b, , '");
    expect(await detection().listNvidiaGpus()).toEqual([
      { index: 0, uuid: 'GPU-a', name: 'RTX 3060', vramMb: 12_288 },
      { index: 1, uuid: 'GPU-b', name: 'Unknown GPU', vramMb: 0 },
    ]);
    // The script is still installed, so the empty list comes from the platform alone.
    expect(await detection({ platform: 'darwin' }).listNvidiaGpus()).toEqual([]);
  });

  test('that is not there is no failure', async () => {
    expect(await detection().detectNvidiaGpu()).toEqual({ hasNvidiaGpu: false });
    expect(await detection().listNvidiaGpus()).toEqual([]);
  });
});

test.each([
  ['GeForce GTX 1080', true],
  ['GeForce GTX 1660 Ti', true],
  ['NVIDIA TITAN V', true],
  ['Quadro RTX 4000', true],
  ['GeForce GTX 980', false],
  ['Quadro P4000', false],
])('the name %s proves enough: %s', (name, capable) => expect(isCudaCapableGpuName(name)).toBe(capable));

test('the CUDA libraries are looked for in the newest toolkit that has them', async () => {
  const libraries = ['libcudart.so.12', 'libcublas.so.12', 'libcublasLt.so.12'];
  // The loader knows the first library only, so the other two have to come from a toolkit.
  install('ldconfig', `echo '	${libraries[0]} (libc6,x86-64) => /lib/${libraries[0]}'`);
  // Compared as text, 12.4 would come before 12.10; the numeric order puts 12.10 first. `cuda-11`
  // has the files too but is no CUDA 12 toolkit. Only the files' existence counts, so empty
  // scripts will do.
  for (const toolkit of ['cuda-12.4', 'cuda-12.10', 'cuda-11']) {
    for (const library of libraries.slice(1)) install(`opt/${toolkit}/lib64/${library}`, '');
  }
  // The root `none` does not exist and must count as empty instead of ending the search.
  const options = { environment: {}, toolkitRoots: [join(folder, 'none'), join(folder, 'opt')] };
  expect(await findCudaRuntime(options)).toEqual({
    missing: [],
    extraLibraryDirs: [join(folder, 'opt/cuda-12.10/lib64')],
  });
  // Without toolkits only the loader's library is found. The other two are missing, and no folder
  // is suggested.
  expect(await findCudaRuntime({ ...options, toolkitRoots: [] })).toEqual({
    missing: libraries.slice(1),
    extraLibraryDirs: [],
  });
});

test('a card counts for Vulkan by its maker', () => {
  const adapter = (vendorId: number, name = '', active = true): GraphicsAdapter => ({
    vendorId,
    deviceId: 1,
    name,
    active,
  });
  // The inactive adapter stands first, yet the answer comes from the active one. Its device name
  // is the middle part of the ANGLE text, without maker and OpenGL version.
  const intel = adapter(0x8086, 'Google Inc. (Intel) ANGLE (Intel, Mesa Intel UHD 620, OpenGL 4.6)');
  expect(findVulkanGpu([adapter(0x1002, '', false), intel])).toEqual({
    available: true,
    deviceName: 'Mesa Intel UHD 620',
  });
  // Without a name the maker's has to do.
  expect(findVulkanGpu([adapter(0x1002)])).toEqual({ available: true, deviceName: 'AMD' });
  expect([findVulkanGpu([adapter(0x1ae0)]), findVulkanGpu([])]).toEqual([
    { available: false },
    { available: false },
  ]);
});
