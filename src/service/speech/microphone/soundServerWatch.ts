/*
 * Follows the Linux sound server through the pactl program and makes the pages reconnect when
 * their sound has changed underneath them. A connection starts with a probe; once that succeeds, a
 * child process prints the server's events. When that child closes, the probe is repeated with
 * growing pauses, and success after a pause counts as the server's return. A removed source leads
 * to a check whether the pages now record a loudspeaker. Stopping sets a flag that the probe and
 * the retries respect.
 */
import type { ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { PageSound } from '../../../shell/index.ts';
import { launchChild } from '../../core/processes/launchChild.ts';
import { runProgram } from '../../core/processes/runProgram.ts';

/** The program translates its words. */
const PLAIN_WORDS = { LC_ALL: 'C.UTF-8', LANGUAGE: '' };
/**
 * Matches a line such as "Event 'remove' on source #51". The space and # right after the word keep
 * out events about a source-output.
 */
const SOURCE_REMOVED = /'remove' on source #/;
const RETRY_MS = { first: 200, longest: 10_000 };
/** PipeWire moves a recording a moment after its source has gone. */
const MOVE_MS = 400;

interface Source {
  index: number;
  name: string;
}
interface Recording {
  source: number;
  properties: Record<string, string>;
}

const askServer = (...args: string[]) => runProgram('pactl', args, { env: PLAIN_WORDS, timeoutMs: 3000 });

async function list<Entry>(kind: string): Promise<Entry[]> {
  const { stdout } = await askServer('--format=json', 'list', kind);
  return attempt(() => JSON.parse(stdout), []);
}

async function hearsLoudspeaker(processId: number): Promise<boolean> {
  const [sources, recordings] = await Promise.all([
    list<Source>('sources'),
    list<Recording>('source-outputs'),
  ]);
  // A recording names its source by index. If source 3 is called "speakers.monitor" and a
  // recording has source 3 and process id "4321", the answer for 4321 is true. The property is
  // text, so the number is turned into text as well.
  const monitors = sources.filter(({ name }) => name.endsWith('.monitor')).map(({ index }) => index);
  return recordings.some(
    ({ source, properties }) =>
      monitors.includes(source) && properties['application.process.id'] === `${processId}`,
  );
}

interface SoundServerWatchNeeds {
  platform: Platform;
  pages: PageSound;
  logger: Logger;
}

/**
 * Tells the pages two things that their browser misses on Linux. A sound server that was started again is another
 * one, which they must find. And when the last microphone is unplugged, the server lets their recording go on with
 * what the loudspeaker plays: that must end as a lost microphone does.
 */
export class SoundServerWatch {
  readonly #needs: SoundServerWatchNeeds;
  #events: ChildProcess | undefined;
  #retry: NodeJS.Timeout | undefined;
  #secondLook: NodeJS.Timeout | undefined;
  #isStopped = false;

  constructor(needs: SoundServerWatchNeeds) {
    this.#needs = needs;
  }

  start(): void {
    // A wait of 0 marks the first probe: a server found at once does not make the pages reconnect.
    if (this.#needs.platform === 'linux') void this.#connect(0);
  }

  stop(): void {
    // Set before the kill, because the child's close event would otherwise schedule another probe.
    this.#isStopped = true;
    clearTimeout(this.#retry);
    clearTimeout(this.#secondLook);
    this.#events?.kill();
  }

  async #connect(waitedMs: number): Promise<void> {
    const { code, ended } = await askServer('info');
    if (this.#isStopped || ended === 'not-started') return;
    // The first failure has 0 * 1.5, which is falsy, so the wait is 200 ms; then come 300, 450 and
    // so on up to 10,000.
    if (code !== 0) return this.#connectLater(Math.min(waitedMs * 1.5 || RETRY_MS.first, RETRY_MS.longest));
    this.#listen();
    if (waitedMs > 0) await this.#reconnectPages('The sound server is back');
  }

  #connectLater(waitMs: number): void {
    if (!this.#isStopped) this.#retry = setTimeout(() => void this.#connect(waitMs), waitMs);
  }

  #listen(): void {
    const events = launchChild('pactl', ['subscribe'], {
      env: PLAIN_WORDS,
      stdio: ['ignore', 'pipe', 'ignore'],
      endsWithService: true,
    });
    this.#events = events;
    events.on('error', (error) => this.#needs.logger.warn('Cannot follow the sound server', error, 'audio'));
    // The wait passed on is above 0, so the next successful probe also reconnects the pages.
    events.on('close', () => this.#connectLater(RETRY_MS.first));
    createInterface(events.stdout as Readable).on('line', (line) => {
      if (!SOURCE_REMOVED.test(line)) return;
      void this.#endIfMisled();
      // Another removal restarts the pause, so a burst of them ends in one delayed check after the
      // last.
      clearTimeout(this.#secondLook);
      this.#secondLook = setTimeout(() => void this.#endIfMisled(), MOVE_MS);
    });
  }

  async #endIfMisled(): Promise<void> {
    const processId = await this.#needs.pages.processId();
    if (processId && (await hearsLoudspeaker(processId)))
      await this.#reconnectPages('The last microphone has gone');
  }

  async #reconnectPages(reason: string): Promise<void> {
    await this.#needs.pages.reconnect();
    this.#needs.logger.info(reason, undefined, 'audio');
  }
}
