/*
 * Finds out which graphics cards the machine has and what the local servers can do with them.
 * NVIDIA cards are asked for through `nvidia-smi`, whose resolved path serves both the detection
 * and the list; on Windows the system's own list of adapters steps in when that program gives
 * nothing. Vulkan is judged from the adapters that `graphics` supplies. The answers are kept per
 * `GpuDetection`, so callers that share an instance also share the result objects.
 */
import type { GpuDevice, GpuInfo, VulkanGpuResult } from '../../../shared/bridge/localSpeechRecords.ts';
import type { GraphicsAdapter } from '../../../shell/index.ts';
import { runProgram } from '../../core/processes/runProgram.ts';
import { type CudaRuntime, findCudaRuntime } from './cudaRuntimeLibs.ts';
import {
  type Machine,
  type NvidiaSmi,
  parseNvidiaSmiGpuInfo,
  parseNvidiaSmiGpuList,
  queryNvidiaSmi,
  resolveNvidiaSmiPath,
} from './nvidiaSmi.ts';
import { findVulkanGpu } from './vulkanDetection.ts';

const WINDOWS_QUERY = 'Get-CimInstance Win32_VideoController | Select-Object -ExpandProperty Name';
const WINDOWS_QUERY_TIMEOUT_MS = 15_000;

export interface GpuDetectionNeeds extends Machine {
  graphics(): Promise<GraphicsAdapter[]>;
  findCudaRuntime?(): Promise<CudaRuntime>;
}

/**
 * Several questions may return this same object, so it must not be written to.
 */
const NO_NVIDIA_GPU: GpuInfo = { hasNvidiaGpu: false };

/** Runs a question once for the life of the process: the programs that answer are slow, and the hardware stays. */
function once<Answer>(ask: () => Promise<Answer>): () => Promise<Answer> {
  let answer: Promise<Answer> | undefined;
  return () => {
    // Keeps the promise, not its result, so that calls made while the first is still running join
    // it instead of starting the program again.
    answer ??= ask();
    return answer;
  };
}

/** What this machine's graphics cards can do for the local servers. Every problem is a negative answer. */
export class GpuDetection {
  /**
   * These fields are set up before the constructor assigns `#needs`. That works because the inner
   * functions read it only when they are called.
   */
  readonly detectNvidiaGpu = once(() => this.#detectNvidiaGpu());
  readonly listNvidiaGpus = once(() => this.#listNvidiaGpus());
  readonly detectVulkanGpu = once(() => this.#detectVulkanGpu());
  readonly findCudaRuntime = once(() => (this.#needs.findCudaRuntime ?? findCudaRuntime)());
  readonly #resolveNvidiaSmiPath = once(() => resolveNvidiaSmiPath(this.#needs));
  readonly #needs: GpuDetectionNeeds;

  constructor(needs: GpuDetectionNeeds) {
    this.#needs = needs;
  }

  /** For whoever looks into a report of a problem. */
  async logDetectedGpus(): Promise<void> {
    const { logger } = this.#needs;
    const gpus = await this.listNvidiaGpus();
    const devices = gpus.map(({ index, name, vramMb, uuid }) => `[${index}] ${name} (${vramMb}MB) ${uuid}`);
    if (gpus.length > 0) logger.info('NVIDIA GPUs detected', { count: gpus.length, devices }, 'gpu');
    else logger.debug('No NVIDIA GPUs detected', undefined, 'gpu');
  }

  async #detectNvidiaGpu(): Promise<GpuInfo> {
    const { platform } = this.#needs;
    if (platform === 'darwin') return NO_NVIDIA_GPU;
    const program = await this.#resolveNvidiaSmiPath();
    // Null if there is no program or if its queries failed. Only Windows has a second source to
    // turn to.
    const told = program && (await this.#askNvidiaSmi(program));
    return told ?? (platform === 'win32' ? this.#askWindows() : NO_NVIDIA_GPU);
  }

  /**
   * Null means that the program told nothing usable, which is different from a record that says
   * there is no card.
   */
  async #askNvidiaSmi({ smiPath, source }: NvidiaSmi): Promise<GpuInfo | null> {
    const { platform, logger } = this.#needs;
    const basics = 'name,driver_version,memory.total';
    let answer = await queryNvidiaSmi(smiPath, `${basics},compute_cap`);
    // Drivers that do not know the last field are too old for the server's CUDA as well.
    if (answer.code !== 0 || !answer.stdout.trim()) answer = await queryNvidiaSmi(smiPath, basics);
    // Judges whichever answer came last. Code 0 with blank output counts as a failure too, since
    // there would be nothing to parse.
    if (answer.code !== 0 || !answer.stdout.trim()) {
      // `||` also passes over empty texts, so the log gets a reason in each case.
      const reason = answer.error?.message || answer.stderr.trim() || 'empty output';
      logger.warn('nvidia-smi found but its queries failed', { source, reason });
      return null;
    }
    const info = parseNvidiaSmiGpuInfo(answer.stdout);
    // The libraries are looked for only where the card itself would do. With capability 8.6 but no
    // `libcublasLt.so.12`, the record ends up with `cudaSupported: false` and that name in
    // `cudaRuntimeMissing`.
    if (platform === 'linux' && info.cudaSupported) {
      const { missing } = await this.findCudaRuntime();
      if (missing.length > 0) Object.assign(info, { cudaSupported: false, cudaRuntimeMissing: missing });
    }
    logger.info('NVIDIA GPU detection via nvidia-smi', { source, ...info });
    return info;
  }

  /** Tells no compute capability, so only names that prove one count. */
  async #askWindows(): Promise<GpuInfo> {
    const { logger } = this.#needs;
    const args = ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_QUERY];
    const { code, stdout, stderr } = await runProgram('powershell.exe', args, {
      timeoutMs: WINDOWS_QUERY_TIMEOUT_MS,
    });
    // A failure does not end the question: names that were printed before it still count.
    if (code !== 0) logger.warn('WMI video controller query failed', { code, stderr });
    const gpuName = parseWmiVideoControllers(stdout);
    if (!gpuName) return NO_NVIDIA_GPU;
    const cudaSupported = isCudaCapableGpuName(gpuName);
    logger.info('NVIDIA GPU detected via WMI (no nvidia-smi available)', { gpuName, cudaSupported });
    // The source marks a record that has neither driver version nor memory.
    return { hasNvidiaGpu: true, gpuName, cudaSupported, detectionSource: 'wmi' };
  }

  async #listNvidiaGpus(): Promise<GpuDevice[]> {
    const { platform, logger } = this.#needs;
    const program = platform === 'darwin' ? null : await this.#resolveNvidiaSmiPath();
    if (!program) return [];
    const { code, stdout } = await queryNvidiaSmi(program.smiPath, 'index,uuid,name,memory.total');
    // A failed query looks like a machine without cards to the caller; only the log tells them
    // apart.
    if (code !== 0) logger.debug('nvidia-smi GPU list query failed', { code });
    return code === 0 ? parseNvidiaSmiGpuList(stdout) : [];
  }

  async #detectVulkanGpu(): Promise<VulkanGpuResult> {
    const { platform, graphics } = this.#needs;
    // If the adapters cannot be read, an empty list takes their place and the answer is that
    // Vulkan is not available.
    return platform === 'darwin' ? { available: false } : findVulkanGpu(await graphics().catch(() => []));
  }
}

/**
 * Gives the first matching name. Trimming also removes the carriage return that Windows puts
 * before each line feed. Product lines are matched besides the maker, so "Quadro RTX 4000" is
 * found without the word NVIDIA.
 */
const parseWmiVideoControllers = (output: string): string | undefined =>
  output
    .split('\n')
    .map((line) => line.trim())
    .find((line) => /nvidia|geforce|quadro|tesla/i.test(line));

/** Unproven cards are left out: the other pack is slower, but this one would end every transcription on them. */
export const isCudaCapableGpuName = (name: string): boolean =>
  /\b(RTX|GTX 1[06]\d\d|TITAN (Xp|V|RTX))\b/i.test(name);
