/*
 * Finds out who speaks when in a WAV file by running a helper program and parsing what it prints.
 * On macOS the native program is tried first, and an empty answer leads on to the open diarizer if
 * that can run. Both take the same path: launch, note the pid, wait for the first outcome, parse.
 * Failure, time limit and cancelling all give an empty list. The set of living children is what
 * the pid file is kept from and what the shutdown stops.
 */
import type { ChildProcess } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { attempt } from '../../../shared/attempt.ts';
import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { computeTranscriptionTimeoutMs } from '../../../shared/speech/transcriptionTimeLimit.ts';
import { PCM16_MONO_16K_BYTES_PER_SECOND } from '../../../shared/speech/wav.ts';
import type { ApplicationFolders } from '../../core/processes/applicationFolders.ts';
import { platformToken, programName, resolveBinaryPath } from '../../core/processes/helperPrograms.ts';
import { launchChild } from '../../core/processes/launchChild.ts';
import type { SidecarPidFiles } from '../../core/processes/sidecarPidFiles.ts';
import { gracefulStopProcess } from '../../core/processes/stopProcess.ts';
import type { DiarizationModels } from './diarizationModels.ts';
import { type Diarizer, MACOS_DIARIZER, OPEN_DIARIZER, openDiarizerArgs } from './diarizers.ts';

/** The least time that a diarizer gets. */
export const DIARIZATION_TIMEOUT_MS = 3_600_000;
/**
 * One name for all runs, so a later run overwrites the pid of an earlier one.
 */
const PID_FILE = 'diarization';
/**
 * Characters of stderr that are kept for the log.
 */
const ERROR_TAIL = 500;

export interface DiarizationNeeds {
  models: DiarizationModels;
  pidFiles: Pick<SidecarPidFiles, 'write' | 'clear'>;
  logger: Logger;
  platform?: NodeJS.Platform;
  folders?: ApplicationFolders;
  /**
   * Replaces the computed limit altogether, so it may also be shorter than the least time.
   */
  timeLimitMs?: number;
}

export interface DiarizeOptions {
  /** The exact count; -1 lets the diarizer count. */
  numSpeakers?: number;
  /** Of the open diarizer, in place of its own. */
  threshold?: number | undefined;
  /**
   * Aborting makes `diarize` answer an empty list; it does not reject.
   */
  signal?: AbortSignal;
}

/**
 * One launch. The count and threshold are already worked into `args` where the program takes them;
 * here they only serve the log.
 */
interface Run extends DiarizeOptions {
  program: string;
  args: string[];
  wavPath: string;
}

/** The length of a 16 kHz mono WAV file; 0 where it cannot be read. */
export const wavSeconds = (path: string): number =>
  attempt(() => statSync(path).size / PCM16_MONO_16K_BYTES_PER_SECOND, 0);

/** Runs the programs that tell who speaks when. Several runs may overlap. */
export class DiarizationManager {
  readonly models: DiarizationModels;
  readonly #needs: DiarizationNeeds;
  readonly #platform: NodeJS.Platform;
  /**
   * Children leave on exit, not when their run is answered, so one that is still being stopped
   * after its time limit is also waited for at shutdown.
   */
  readonly #children = new Set<ChildProcess>();

  constructor(needs: DiarizationNeeds) {
    this.models = needs.models;
    this.#needs = needs;
    this.#platform = needs.platform ?? process.platform;
  }

  getBinaryPath(): string | null {
    const name = programName(`sherpa-onnx-diarize-${platformToken(this.#platform)}`, this.#platform);
    return resolveBinaryPath(name, this.#needs.folders);
  }

  /**
   * Null on other platforms even where the file exists.
   */
  getFluidBinaryPath(): string | null {
    return this.#platform === 'darwin'
      ? resolveBinaryPath('macos-fluid-diarizer', this.#needs.folders)
      : null;
  }

  isSherpaAvailable(): boolean {
    return this.getBinaryPath() !== null && this.models.isModelDownloaded();
  }

  /**
   * The macOS program counts as available without any look at the models, which only the open
   * diarizer needs here.
   */
  isAvailable(): boolean {
    return this.getFluidBinaryPath() !== null || this.isSherpaAvailable();
  }

  /**
   * Takes a 16 kHz mono WAV file. A diarizer's failure is logged and answers no turns. The macOS one goes first, as it
   * counts the speakers of a long call much more reliably.
   */
  async diarize(wavPath: string, options: DiarizeOptions = {}): Promise<DiarizationSegment[]> {
    const program = this.getFluidBinaryPath();
    if (program) {
      const { numSpeakers = -1 } = options;
      // Only a positive whole number is passed on: 3 gives `--num-speakers 3`, while -1, 0 and 2.5
      // leave the counting to the program.
      const count =
        Number.isInteger(numSpeakers) && numSpeakers > 0 ? ['--num-speakers', String(numSpeakers)] : [];
      const turns = await this.#run(MACOS_DIARIZER, {
        ...options,
        program,
        wavPath,
        args: ['--input', wavPath, ...count],
      });
      // An empty answer may mean failure or silence, and both lead to the open diarizer. The abort
      // check keeps a cancelled call from starting a second program.
      if (turns.length > 0 || options.signal?.aborted || !this.isSherpaAvailable()) return turns;
      this.#needs.logger.warn('FluidAudio diarization returned nothing, falling back to sherpa-onnx');
    }
    return this.#runOpenDiarizer(wavPath, options);
  }

  async shutdown(): Promise<void> {
    await Promise.all([...this.#children].map((child) => gracefulStopProcess(child)));
  }

  async #runOpenDiarizer(wavPath: string, options: DiarizeOptions): Promise<DiarizationSegment[]> {
    const program = this.getBinaryPath();
    if (!program || !this.models.isModelDownloaded()) {
      this.#needs.logger.warn(program ? 'Diarization models not downloaded' : 'Diarization binary not found');
      return [];
    }
    const args = openDiarizerArgs(this.models, { ...options, wavPath });
    return this.#run(OPEN_DIARIZER, { ...options, program, args, wavPath });
  }

  async #run(diarizer: Diarizer, run: Run): Promise<DiarizationSegment[]> {
    const { logger } = this.#needs;
    const { program, args, wavPath, numSpeakers, threshold, signal } = run;
    // A signal that has already fired does not fire again, so the listener added later would never
    // hear it.
    if (signal?.aborted) return [];
    if (!existsSync(wavPath)) {
      logger.warn('Diarization input file not found', { wavPath });
      return [];
    }
    logger.info(diarizer.says.starting, { program, numSpeakers, threshold, wavPath });
    const child = launchChild(program, args, {
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: this.#platform !== 'win32',
      endsWithService: true,
    });
    // Tracking and listening both begin in the same turn of the event loop as the launch, so no
    // event of the child is missed.
    this.#track(child);
    const output = await this.#outputOf(child, diarizer, run);
    if (output === null) return [];
    const turns = diarizer.parse(output);
    logger.info(diarizer.says.complete, { segmentCount: turns.length });
    return turns;
  }

  /** Null unless the child ends well by itself. Whatever happens first settles it. */
  #outputOf(child: ChildProcess, { says }: Diarizer, { wavPath, signal }: Run): Promise<string | null> {
    const { logger } = this.#needs;
    // Without a given limit, a long call gets more than the hour if its computed time is greater.
    // An unreadable file counts as 0 seconds.
    const {
      timeLimitMs = Math.max(DIARIZATION_TIMEOUT_MS, computeTranscriptionTimeoutMs(wavSeconds(wavPath))),
    } = this.#needs;
    return new Promise((resolve) => {
      let [output, errors] = ['', ''];
      // Taking the listeners off keeps the later close of a stopped child from being logged as a
      // second failure. The `error` listener stays, because Node throws an `error` event that
      // nobody hears.
      const settle = (answer: string | null) => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', cancel);
        child.off('close', closed);
        // Not awaited, so the caller has its answer while the process is still ending. A child
        // without a pid never started.
        if (answer === null) void gracefulStopProcess(child.pid === undefined ? null : child);
        resolve(answer);
      };
      const fail = (message: string, facts: object) => {
        logger.warn(message, facts);
        settle(null);
      };
      const cancel = () => {
        logger.info('Diarization cancelled, stopping process');
        settle(null);
      };
      // Waits for `close` rather than `exit`, as only then have the output streams ended. The code
      // is null if a signal ended the child, which counts as failure.
      const closed = (code: number | null) =>
        code === 0 ? settle(output) : fail(says.failed, { code, stderr: errors.trim() });
      const timer = setTimeout(() => fail(says.timedOut, { timeLimitMs }), timeLimitMs);
      signal?.addEventListener('abort', cancel);
      child.on('close', closed).on('error', ({ message }) => fail(says.notStarted, { error: message }));
      child.stdout?.setEncoding('utf8').on('data', (text) => {
        output += text;
      });
      child.stderr?.setEncoding('utf8').on('data', (text) => {
        // Cut after each chunk: 400 kept characters and 300 new ones make 700, of which the last
        // 500 stay.
        errors = (errors + text).slice(-ERROR_TAIL);
      });
    });
  }

  /** Only the next start reads the file, so any one child that still lives is enough there. */
  #track(child: ChildProcess): void {
    const { pidFiles } = this.#needs;
    // The launch failed. The `error` event reports that, and there is nothing to stop.
    if (child.pid === undefined) return;
    this.#children.add(child);
    pidFiles.write(PID_FILE, child.pid);
    child.once('exit', () => {
      this.#children.delete(child);
      const [living] = this.#children;
      // With pids 100 and 200 running, the file holds 200. If 200 exits first, 100 is written
      // back; when that exits too, the file is cleared.
      if (living) pidFiles.write(PID_FILE, living.pid);
      else pidFiles.clear(PID_FILE);
    });
  }
}
