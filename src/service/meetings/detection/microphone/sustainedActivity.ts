import type { Logger } from '../../../../shared/logger.ts';

/** Whoever uses the microphone for less has no call. */
export const SUSTAINED_EVENT_DRIVEN_MS = 1200;
const SUSTAINED_THRESHOLD_CHECKS = 2;
/** Whoever says no to a reminder joins soon, or not at all. */
const JOINS_AFTER_NO_MS = 300_000;
const INACTIVE_RESET_MS = 60_000;

/** What other programs do with the microphone. */
export interface MicrophoneUse {
  isActive: boolean;
  /** Otherwise only a running meeting application makes it a sign of a call. */
  attributed: boolean;
  /** Empty where the processes are not all known. */
  pids: readonly number[];
  /** A sample says nothing of the time until the next one. */
  isSample: boolean;
}

export interface SustainedAudio {
  detectedAt: number;
  activeSince: number;
}

interface SustainedActivityNeeds {
  isMeetingAppRunning(): boolean;
  onSustained(audio: SustainedAudio): void;
  logger: Logger;
}

const UNUSED: MicrophoneUse = { isActive: false, attributed: true, pids: [], isSample: false };

/**
 * Decides when a use of the microphone is a call to ask about: once a call, and not while the user has declined or
 * speaks himself. Listeners tell of changes only, so the last use is weighed again whenever an obstacle goes.
 */
export class SustainedActivity {
  readonly #needs: SustainedActivityNeeds;
  #use = UNUSED;
  #isHeldBack = false;
  #isPassedOver = false;
  #prompted: { pids: readonly number[]; wasIdleSince: boolean } | null = null;
  #streak: { since: number; samples: number; timer?: NodeJS.Timeout } | null = null;
  #saidNoUntil = 0;
  #rearming: NodeJS.Timeout | undefined;

  constructor(needs: SustainedActivityNeeds) {
    this.#needs = needs;
  }

  /** While it is, nothing needs to be sampled. */
  get isSilenced(): boolean {
    return this.#isHeldBack;
  }

  observe(use: MicrophoneUse): void {
    this.#use = use;
    this.#isPassedOver &&= use.isActive;
    this.#followPromptedCall(use);
    this.weighAgain();
    if (this.#streak && use.isSample && ++this.#streak.samples >= SUSTAINED_THRESHOLD_CHECKS) this.#prompt();
  }

  /** The application itself has the microphone. */
  holdBack(isHeldBack: boolean): void {
    this.#isHeldBack = isHeldBack;
    this.weighAgain();
  }

  /** The call is not asked about again for as long as it lasts, also when it has yet to begin. */
  dismiss(): void {
    this.#log('The user declined to record', { isCallUnderWay: this.#use.isActive });
    if (this.#use.isActive) this.#remember();
    else this.#saidNoUntil = Date.now() + JOINS_AFTER_NO_MS;
  }

  /** Whoever stops recording a call that goes on is not asked at once whether to record it. The next use may prompt. */
  passOverCurrentUse(): void {
    this.#isPassedOver = this.#use.isActive;
    this.weighAgain();
  }

  /** The next change may prompt again. */
  resetPrompt(): void {
    this.#prompted = null;
    this.#stopRearming();
    this.#endStreak();
  }

  /** Nothing is known of the microphone any more. */
  forgetUse(): void {
    this.#use = UNUSED;
    this.#isPassedOver = false;
    this.#endStreak();
  }

  weighAgain(): void {
    if (!this.#mayBeCall()) this.#endStreak();
    else if (!this.#streak) {
      const streak = { since: Date.now(), samples: 0 };
      const timer = this.#use.isSample
        ? undefined
        : setTimeout(() => this.#prompt(), SUSTAINED_EVENT_DRIVEN_MS);
      this.#streak = timer ? { ...streak, timer } : streak;
    }
  }

  #mayBeCall(): boolean {
    const { isActive, attributed } = this.#use;
    const isNew = !this.#prompted && !this.#isPassedOver;
    return isActive && isNew && !this.isSilenced && (attributed || this.#needs.isMeetingAppRunning());
  }

  #prompt(): void {
    const activeSince = this.#streak?.since ?? Date.now();
    this.#endStreak();
    if (!this.#mayBeCall()) return;
    const { attributed } = this.#use;
    this.#remember();
    const detectedAt = Date.now();
    if (detectedAt < this.#saidNoUntil) return;
    this.#log('Sustained audio activity detected', { durationMs: detectedAt - activeSince, attributed });
    this.#needs.onSustained({ detectedAt, activeSince });
  }

  #remember(): void {
    this.#endStreak();
    this.#prompted ??= { pids: this.#use.pids, wasIdleSince: false };
  }

  /** A call is over after a minute of rest, or when others record after any rest. One that only changes its process goes on. */
  #followPromptedCall({ isActive, pids }: MicrophoneUse): void {
    const prompted = this.#prompted;
    if (!prompted) return;
    if (!isActive) {
      prompted.wasIdleSince = true;
      this.#rearming ??= setTimeout(() => this.resetPrompt(), INACTIVE_RESET_MS).unref();
      return;
    }
    this.#stopRearming();
    if (prompted.pids.length === 0) prompted.pids = pids;
    else if (prompted.wasIdleSince && pids.length > 0 && !pids.some((pid) => prompted.pids.includes(pid))) {
      this.#prompted = null;
      this.#log('Re-armed meeting prompt for a changed capture source');
    }
  }

  #stopRearming(): void {
    clearTimeout(this.#rearming);
    this.#rearming = undefined;
  }

  #endStreak(): void {
    clearTimeout(this.#streak?.timer);
    this.#streak = null;
  }

  #log(message: string, facts?: object): void {
    this.#needs.logger.info(message, facts, 'meeting');
  }
}
