import { spawn, spawnSync } from 'node:child_process';
import { createInterface } from 'node:readline';

const ANSWER_WITHIN_MS = 5000;

/** Runs the programs that come with the operating system. */
export interface SystemTools {
  /** What the program prints; null when it fails. It holds up the service, so only for what is answered at once. */
  ask(program: string, args: readonly string[]): string | null;
  /** Hears each line that the program prints, and null at its end. Answers how to end it. */
  follow(program: string, args: readonly string[], hear: (line: string | null) => void): () => void;
}

export const systemTools: SystemTools = {
  ask(program, args) {
    const options = { encoding: 'utf8', timeout: ANSWER_WITHIN_MS, windowsHide: true } as const;
    const { status, stdout } = spawnSync(program, args, options);
    return status === 0 ? stdout.trim() : null;
  },
  follow(program, args, hear) {
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
    for (const output of [child.stdout, child.stderr]) createInterface(output).on('line', hear);
    // One that cannot be started closes too
    child.on('error', () => undefined).on('close', () => hear(null));
    return () => void child.kill();
  },
};
