import type { ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import type { Logger } from '../../../shared/logger.ts';
import { launchChild } from './launchChild.ts';
import { killProcess } from './stopProcess.ts';

interface LineListenerOptions {
  /** Its name in the log. */
  label: string;
  command: readonly [program: string, ...args: string[]];
  env?: NodeJS.ProcessEnv;
  onLine(line: string): void;
  /** It has ended by itself, or never began. */
  onGone(): void;
  logger: Logger;
  logScope: string;
}

/** A program that stays and reports in lines. Nothing of it is heard once it is stopped. */
export class LineListener {
  readonly process: ChildProcess;
  #isOver = false;

  constructor({
    label,
    command: [program, ...args],
    env = {},
    onLine,
    onGone,
    logger,
    logScope,
  }: LineListenerOptions) {
    // Some of them take the end of their input for the end of the service
    this.process = launchChild(program, args, { env, stdio: 'pipe', endsWithService: true });
    const log = (facts: object) => logger.debug(label, facts, logScope);
    const gone = (facts: object) => {
      if (this.#isOver) return;
      this.#isOver = true;
      logger.warn(`${label} exited`, facts, logScope);
      onGone();
    };
    createInterface(this.process.stdout as Readable).on('line', (line) => {
      if (!this.#isOver && line.trim()) onLine(line.trim());
    });
    createInterface(this.process.stderr as Readable).on('line', (stderr) => log({ stderr }));
    this.process.stdin?.on('error', ({ message }) => log({ error: message }));
    this.process.on('error', ({ message }) => gone({ error: message }));
    this.process.on('close', (code, signal) => gone({ code, signal }));
  }

  tell(line: string): void {
    this.process.stdin?.write(`${line}\n`);
  }

  stop(): void {
    this.#isOver = true;
    killProcess(this.process);
  }
}
