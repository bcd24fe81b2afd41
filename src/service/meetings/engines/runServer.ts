import { basename } from 'node:path';
import { getSafeTempDir } from '../../core/processes/safeTempDir.ts';
import { ServerProcess, type ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import { assertNotCancelled } from './runHelper.ts';

const SERVER_START_TIMEOUT_MS = 180_000;

interface ServerRun {
  program: string;
  args: readonly string[];
  pidFile: 'reprocess-whisper' | 'reprocess-sherpa';
  isReady(server: ServerProcess): boolean | Promise<boolean>;
  signal: AbortSignal | undefined;
}

class RunServer extends ServerProcess {
  readonly #name: string;

  constructor({ program, args, pidFile }: ServerRun, needs: ServerProcessNeeds) {
    const name = basename(program);
    super({ server: name, pidFile, helper: pidFile }, { program, args, cwd: getSafeTempDir() }, needs);
    this.#name = name;
  }

  override deathError(): Error {
    return new Error(`${this.#name} exited ${this.exitCode}: ${this.startupOutput.slice(-300).trim()}`);
  }
}

/** Starts a server for this one piece of work, so that the model the user dictates with stays loaded in its own. */
export async function withServer<Result>(
  run: ServerRun,
  needs: ServerProcessNeeds,
  work: (server: ServerProcess) => Promise<Result>,
): Promise<Result> {
  assertNotCancelled(run.signal);
  const server = new RunServer(run, needs);
  try {
    await server.becomeReady(
      () => run.isReady(server),
      SERVER_START_TIMEOUT_MS,
      () => assertNotCancelled(run.signal),
    );
    return await work(server);
  } catch (failure) {
    assertNotCancelled(run.signal);
    throw failure;
  } finally {
    await server.stop();
  }
}
