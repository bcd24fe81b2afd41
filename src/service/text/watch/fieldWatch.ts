import { delay } from '../../../shared/async/delay.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { FollowedProgram } from '../followProgram.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import { readMacFieldValue } from './macFieldValue.ts';
import { findTextMonitor, type HelperCommand, isPersistentAxNoValueFailure } from './textMonitorHelper.ts';

export interface FieldWatchNeeds {
  platform: Platform;
  programs: Pick<OutsidePrograms, 'run' | 'follow' | 'helper' | 'resource'>;
  logger: Logger;
  /** Processes on macOS that are known to show none of their fields. */
  unreadablePids: Set<number>;
}

export interface FieldWatchRequest {
  pastedText: string;
  timeLimitMs: number;
  /** macOS only: whose field it is. */
  targetPid: number | null;
  /** Called with each new value of the field, and with the one before the first change, where it is known. */
  onChange(value: string, firstValue?: string): void;
}

const SETTLING_MS = 500;
const POLL_MS = 500;
const FIRST_VALUE = { reads: 4, pauseMs: 300 } as const;

/** Looks at the field that a text was pasted into, for a while. Nothing happens any more once it has ended. */
export class FieldWatch {
  readonly #needs: FieldWatchNeeds;
  readonly #request: FieldWatchRequest;
  #hasEnded = false;
  #helper: FollowedProgram | null = null;
  #firstValue: string | undefined;
  #limit: NodeJS.Timeout | undefined;

  constructor(needs: FieldWatchNeeds, request: FieldWatchRequest) {
    this.#needs = needs;
    this.#request = request;
  }

  async run(): Promise<void> {
    const { platform, programs } = this.#needs;
    const helper = findTextMonitor(platform, programs);
    if (platform === 'darwin') await this.#runOnMac(helper);
    else if (helper === null) this.#end('No binary found for platform');
    else await this.#follow(helper);
  }

  stop(): void {
    this.#hasEnded = true;
    clearTimeout(this.#limit);
    this.#helper?.stop();
  }

  async #runOnMac(helper: HelperCommand | null): Promise<void> {
    const { unreadablePids } = this.#needs;
    const { targetPid } = this.#request;
    if (targetPid === null) return this.#end('macOS: no target PID');
    if (helper === null) return this.#poll(targetPid);
    if (unreadablePids.has(targetPid)) return this.#end('macOS: AX reads unsupported for target');
    await delay(SETTLING_MS);
    if (this.#hasEnded) return;
    const { error, stderr, foundNothing } = await this.#follow(helper, String(targetPid));
    if (foundNothing && isPersistentAxNoValueFailure(stderr)) unreadablePids.add(targetPid);
    if (error && !this.#hasEnded) await this.#poll(targetPid);
  }

  async #follow({ command, args }: HelperCommand, ...more: string[]) {
    const { pastedText } = this.#request;
    this.#log('Spawning monitor', { length: pastedText.length });
    let foundNothing = false;
    const onLine = (line: string) => {
      foundNothing ||= line === 'NO_ELEMENT';
      this.#read(line);
    };
    this.#helper = this.#needs.programs.follow(command, [...args, ...more], {
      input: `${pastedText}\n`,
      onLine,
    });
    this.#limitTime();
    return { ...(await this.#helper.ended), foundNothing };
  }

  #read(line: string): void {
    const value = changedValue(line);
    const firstValue = encodedAfter('FIRST_B64:', line);
    if (value !== undefined) this.#report(value);
    else if (firstValue !== undefined) this.#begin(firstValue);
    else if (line === 'NO_ELEMENT' || line === 'NO_VALUE') this.#end('No target element', { status: line });
  }

  #begin(firstValue: string): void {
    this.#firstValue = firstValue;
    this.#log('Watching the field');
  }

  /** Without the helper, a script of the system tells the value whenever it is asked. */
  async #poll(pid: number): Promise<void> {
    const read = () => readMacFieldValue(this.#needs.programs, pid);
    await delay(SETTLING_MS);
    let last = this.#hasEnded ? null : await read();
    for (let reads = 1; last === '' && reads < FIRST_VALUE.reads && !this.#hasEnded; reads++) {
      await delay(FIRST_VALUE.pauseMs);
      last = await read();
    }
    if (!last) return this.#end('macOS: no text in the focused element');
    this.#begin(last);
    this.#limitTime();
    while (!this.#hasEnded) {
      await delay(POLL_MS);
      if (this.#hasEnded) return;
      const value: string | null = await read();
      if (value === null) return this.#end('macOS: lost focused element');
      if (value !== last) this.#report(value);
      last = value;
    }
  }

  #limitTime(): void {
    if (this.#hasEnded) return;
    clearTimeout(this.#limit);
    this.#limit = setTimeout(() => this.stop(), this.#request.timeLimitMs);
  }

  #report(value: string): void {
    if (this.#hasEnded) return;
    this.#log('Text changed', { length: value.length });
    this.#request.onChange(value, this.#firstValue);
  }

  #end(reason: string, details?: object): void {
    if (!this.#hasEnded) this.#log(reason, details);
    this.stop();
  }

  /** Never with the texts, which are the user's own. */
  #log(message: string, details?: object): void {
    this.#needs.logger.debug(`[TextEditMonitor] ${message}`, details, 'clipboard');
  }
}

/** Encoded where it holds line breaks. */
const changedValue = (line: string) =>
  line.startsWith('CHANGED:') ? line.slice('CHANGED:'.length) : encodedAfter('CHANGED_B64:', line);

const encodedAfter = (label: string, line: string): string | undefined =>
  line.startsWith(label) ? Buffer.from(line.slice(label.length), 'base64').toString('utf8') : undefined;
