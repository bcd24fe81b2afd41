import { attempt } from '../../shared/attempt.ts';

export const PASS_INTERVAL_MS = 60_000;
export const LOCAL_WRITE_DELAY_MS = 5000;
/** Who writes without a pause still hears from others, and they from him. */
const LONGEST_WRITE_DELAY_MS = 10_000;
/** A running meeting writes all the time, and each pass sends its whole transcript: some 30 MB an hour at the most. */
const MOST_BYTES_PER_MS = 8;
export const MAX_BACKOFF_MS = 30 * 60_000;
const WRITE_POLL_MS = 2500;
const APPROVAL_POLL_MS = 5000;
/** A longer wait would make a timer fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

export const backOffMs = (failures: number, askedMs: number): number =>
  Math.min(Math.max(Math.min(PASS_INTERVAL_MS * 2 ** failures, MAX_BACKOFF_MS), askedMs), LONGEST_TIMER_MS);

interface ScheduleNeeds {
  runPass(reason: string): void;
  checkApproval(): Promise<unknown>;
  /** One cheap query sees the writes of every code path, as triggers mark them. */
  lastChangeMark(): number;
  /** What a pass would send now, roughly. */
  waitingBytes(): number;
}

type Mode = 'resting' | 'syncing' | 'awaiting approval';
type Timer = 'pass' | 'write' | 'watch' | 'approval';

/** When sync acts by itself. None of its timers keeps the process alive. */
export class SyncSchedule {
  readonly #needs: ScheduleNeeds;
  readonly #timers = new Map<Timer, NodeJS.Timeout>();
  #mode: Mode = 'resting';
  #lastMarkSeen = 0;
  /** Of the first write that no pass has followed yet. */
  #waitingSince: number | null = null;

  constructor(needs: ScheduleNeeds) {
    this.#needs = needs;
  }

  enter(mode: Mode): void {
    if (mode === this.#mode) return;
    this.#mode = mode;
    this.#timers.forEach(clearTimeout);
    this.#timers.clear();
    if (mode === 'awaiting approval') this.#pollApproval();
    if (mode !== 'syncing') return;
    this.nextPassIn(0);
    this.#watchWrites();
  }

  nextPassIn(milliseconds: number): void {
    if (this.#mode === 'syncing') this.#arm('pass', milliseconds, () => this.#runPass('timer'));
  }

  /** Each further write puts the pass off, until they have settled or have waited long enough. */
  #watchWrites(): void {
    this.#arm('watch', WRITE_POLL_MS, () => {
      const mark = attempt(this.#needs.lastChangeMark, 0);
      if (mark > this.#lastMarkSeen) {
        this.#lastMarkSeen = mark;
        this.#waitingSince ??= Date.now();
        const sendingMs = attempt(this.#needs.waitingBytes, 0) / MOST_BYTES_PER_MS;
        const longest = Math.max(LONGEST_WRITE_DELAY_MS, sendingMs);
        const left = this.#waitingSince + longest - Date.now();
        this.#arm('write', Math.min(LOCAL_WRITE_DELAY_MS, left), () => this.#runPass('local-write'));
      }
      this.#watchWrites();
    });
  }

  #runPass(reason: string): void {
    this.#waitingSince = null;
    this.#needs.runPass(reason);
  }

  #pollApproval(): void {
    this.#arm('approval', APPROVAL_POLL_MS, async () => {
      await this.#needs.checkApproval();
      if (this.#mode === 'awaiting approval') this.#pollApproval();
    });
  }

  #arm(timer: Timer, milliseconds: number, fire: () => unknown): void {
    clearTimeout(this.#timers.get(timer));
    this.#timers.set(timer, setTimeout(fire, milliseconds).unref());
  }
}
