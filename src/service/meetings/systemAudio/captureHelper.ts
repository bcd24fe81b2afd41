import type { ChildProcess } from 'node:child_process';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import { runProgram } from '../../core/processes/runProgram.ts';
import { type HelperDialect, type HelperListener, HelperRun } from './helperRun.ts';

export interface CaptureCallbacks extends Omit<HelperListener, 'onData'> {
  /** Whole samples: 24 kHz, one channel, 16 bits. */
  onChunk(bytes: Uint8Array): void;
}

/** What records the computer's sound on one platform. */
export interface SystemAudioSource {
  /** Null while none runs. */
  readonly process: ChildProcess | null;
  start(callbacks: CaptureCallbacks): Promise<void>;
  /** Never fails. */
  stop(): Promise<void>;
}

const PROBE_TIMEOUT_MS = 5000;

/** A read can end inside a sample; every later one would be noise. */
function inWholeSamples(onChunk: (bytes: Uint8Array) => void): (bytes: Buffer) => void {
  let odd: Buffer | null = null;
  return (read) => {
    const bytes = odd ? Buffer.concat([odd, read]) : read;
    const whole = bytes.length - (bytes.length % 2);
    odd = whole < bytes.length ? bytes.subarray(whole) : null;
    if (whole > 0) onChunk(bytes.subarray(0, whole));
  };
}

/** Runs one capturing helper at a time. */
export class CaptureHelper implements SystemAudioSource {
  readonly #launches = new SerialQueue();
  #run: HelperRun | null = null;
  #callbacks: CaptureCallbacks = { onChunk: () => undefined };

  constructor(
    private readonly needs: {
      dialect: HelperDialect;
      logger: Logger;
      /** Fails where it cannot run. */
      commandLine(): Promise<{ program: string; args: string[] }>;
      onLaunch?(child: ChildProcess): void;
    },
  ) {}

  get process(): ChildProcess | null {
    return this.#run?.isAlive ? this.#run.child : null;
  }

  /** While one runs, only its callbacks are replaced. */
  async start(callbacks: CaptureCallbacks): Promise<void> {
    const run = await this.#launches.run(async () => {
      const running = this.#run?.isAlive ? this.#run : null;
      if (!running) await this.#run?.stop();
      this.#callbacks = callbacks;
      return running ?? this.#launch();
    });
    await run.started;
  }

  stop(): Promise<void> {
    return this.#launches.run(() => this.#run?.stop());
  }

  async #launch(): Promise<HelperRun> {
    const listener: HelperListener = {
      onData: inWholeSamples((bytes) => this.#callbacks.onChunk(bytes)),
      onWarning: (warning) => this.#callbacks.onWarning?.(warning),
      onError: (error) => this.#callbacks.onError?.(error),
    };
    this.#run = new HelperRun({ ...this.needs, ...(await this.needs.commandLine()), listener });
    this.needs.onLaunch?.(this.#run.child);
    return this.#run;
  }
}

/** The one JSON object that a helper answers to `probe`. `name` opens the texts of its failures. */
export async function probeHelper(program: string, name: string): Promise<Record<string, unknown>> {
  const { ended, code, error, stdout, stderr } = await runProgram(program, ['probe'], {
    timeoutMs: PROBE_TIMEOUT_MS,
  });
  const output = stdout.trim();
  if (error) throw error;
  if (ended === 'timeout') throw new Error(`${name} timed out running probe.`);
  if (code !== 0) throw new Error(stderr.trim() || output || `exit code ${code}`);
  const answer = attempt<Record<string, unknown> | null>(() => JSON.parse(output || '{}'), null);
  if (!answer) throw new Error(`${name} returned invalid JSON for probe: ${output.slice(0, 200)}`);
  return answer;
}
