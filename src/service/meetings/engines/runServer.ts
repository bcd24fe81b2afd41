import { setPriority } from 'node:os';
import { basename } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import { PASS_NICENESS } from '../../../shared/meetings/passPriority.ts';
import { findAvailablePort } from '../../core/processes/ports.ts';
import { getSafeTempDir } from '../../core/processes/safeTempDir.ts';
import { ServerProcess, type ServerProcessNeeds } from '../../core/processes/serverProcess.ts';

const SERVER_START_TIMEOUT_MS = 180_000;

export interface ServerRun {
  program: string;
  ports: readonly [first: number, last: number];
  argsFor(port: number): readonly string[];
  env: NodeJS.ProcessEnv;
  pidFile: 'reprocess-whisper' | 'reprocess-sherpa';
  isReady(server: RunServer): boolean | Promise<boolean>;
}

/** A speech server for one piece of work, so that the model the user dictates with stays loaded in its own. */
export class RunServer extends ServerProcess {
  readonly port: number;
  readonly #name: string;

  constructor({ program, argsFor, env, pidFile }: ServerRun, port: number, needs: ServerProcessNeeds) {
    const name = basename(program);
    const launch = { program, args: argsFor(port), cwd: getSafeTempDir(), env };
    super({ server: name, pidFile, helper: pidFile }, launch, needs);
    // The threads that it has yet to start take this over.
    const { pid } = this.process;
    if (pid !== undefined) attempt(() => setPriority(pid, PASS_NICENESS), undefined);
    this.port = port;
    this.#name = name;
  }

  override deathError(): Error {
    return new Error(`${this.#name} exited ${this.exitCode}: ${this.startupOutput.slice(-300).trim()}`);
  }
}

/** One that dies gets a second chance: somebody else can take its port between the look at it and the listening. */
export async function startServer(
  run: ServerRun,
  needs: ServerProcessNeeds,
  signal: AbortSignal,
  isSecond = false,
): Promise<RunServer> {
  const assertWanted = () => signal.throwIfAborted();
  assertWanted();
  const server = new RunServer(run, await findAvailablePort(...run.ports), needs);
  try {
    await server.becomeReady(() => run.isReady(server), SERVER_START_TIMEOUT_MS, assertWanted);
    return server;
  } catch (failure) {
    const hasDied = server.closed;
    await server.stop();
    if (!hasDied || isSecond) throw failure;
    return startServer(run, needs, signal, true);
  }
}
