import type { ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { answerWithin } from '../../shared/async/answerWithin.ts';
import { deferred } from '../../shared/async/deferred.ts';
import { launchChild } from '../core/processes/launchChild.ts';
import type { ProgramOutcome } from '../core/processes/runProgram.ts';
import { killProcess } from '../core/processes/stopProcess.ts';

interface Waiting {
  lines: string[];
  settle(outcome: Partial<ProgramOutcome>): void;
}

/** Of one answer. Reading on from a helper that never ends it would hold up everything else. */
const MOST_LINES = 10;

/**
 * A helper that is started once and takes its command lines over a pipe. Starting a program blocks this process for
 * about 10 ms with each 100 MB it uses, while a user waits for his text.
 */
export class KeptHelper {
  readonly #path: string;
  #child: ChildProcess | null = null;
  /** In the order of asking, which is that of the answers. */
  #waiting: Waiting[] = [];

  constructor(path: string) {
    this.#path = path;
  }

  /** As `runProgram` would answer. No argument may hold a blank. */
  async run(args: readonly string[], timeoutMs: number): Promise<ProgramOutcome> {
    const child = this.start();
    const lines: string[] = [];
    const answer = deferred<Partial<ProgramOutcome>>();
    this.#waiting.push({ lines, settle: answer.resolve });
    (child.stdin as Writable).write(`${args.join(' ')}\n`);
    const outcome = await answerWithin(answer.promise, timeoutMs, { ended: 'timeout' } as const);
    if (outcome.ended === 'timeout') this.stop();
    const stdout = lines.map((line) => `${line}\n`).join('');
    return { code: null, stdout, stderr: '', ended: 'itself', error: null, ...outcome };
  }

  /** Ahead of the first use. It ends by itself when its pipe does. */
  start(): ChildProcess {
    if (this.#child) return this.#child;
    const child = launchChild(this.#path, ['--serve'], { stdio: ['pipe', 'pipe', 'ignore'] });
    this.#child = child;
    createInterface(child.stdout as Readable).on('line', (line) => this.#read(line, child));
    child.stdin?.on('error', () => undefined);
    child.on('error', (error) => this.#forget(child, { ended: 'not-started', error }));
    child.on('close', () => this.#forget(child, {}));
    return child;
  }

  stop(): void {
    const child = this.#child;
    if (child) this.#forget(child, {});
    killProcess(child, 'SIGKILL');
  }

  #read(line: string, child: ChildProcess): void {
    if (child !== this.#child) return;
    const code = /^DONE (\d+)$/.exec(line)?.[1];
    const [asked] = this.#waiting;
    if (code !== undefined) this.#waiting.shift()?.settle({ code: Number(code) });
    else if (!asked || asked.lines.push(line) > MOST_LINES) this.stop();
  }

  /** Whoever still waits for it is answered, and the next run starts another. */
  #forget(child: ChildProcess, outcome: Partial<ProgramOutcome>): void {
    if (child !== this.#child) return;
    this.#child = null;
    for (const { settle } of this.#waiting.splice(0)) settle(outcome);
  }
}
