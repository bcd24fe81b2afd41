/** A key that is only brushed starts nothing. */
const MIN_HOLD_DURATION_MS = 150;
/** A release can get lost; no recording runs for ever because of it. */
const MAX_PUSH_DURATION_MS = 300_000;
/** A key can bounce when it is let go. */
const POST_STOP_COOLDOWN_MS = 300;

export interface PushToTalkActions {
  start(): void;
  stop(): void;
  /** It was let go before it had started. */
  cancel(): void;
  /** Nothing of the recording is kept. */
  discard(): void;
  /** Comes before the end of a hold whose keys may still be down. */
  forced(reason: 'timeout' | 'reset'): void;
}

interface Hold {
  endsOn(released: string): boolean;
  recording: boolean;
  stopTimers(): void;
}

/** One dictation that lasts as long as its key is held. */
export class PushToTalk {
  readonly #actions: PushToTalkActions;
  #hold: Hold | null = null;
  #endedAt = Number.NEGATIVE_INFINITY;

  constructor(actions: PushToTalkActions) {
    this.#actions = actions;
  }

  get active(): boolean {
    return this.#hold !== null;
  }

  get endedJustNow(): boolean {
    return performance.now() - this.#endedAt < POST_STOP_COOLDOWN_MS;
  }

  /** `endsOn` tells the keys whose release ends it from all others. */
  press(endsOn: Hold['endsOn']): void {
    const startLater = setTimeout(() => {
      hold.recording = true;
      this.#actions.start();
    }, MIN_HOLD_DURATION_MS);
    const stopAtLast = setTimeout(() => this.force('timeout'), MAX_PUSH_DURATION_MS);
    const stopTimers = () => {
      clearTimeout(startLater);
      clearTimeout(stopAtLast);
    };
    const hold: Hold = { endsOn, recording: false, stopTimers };
    this.#hold = hold;
  }

  /** Without a key it ends whatever is held. */
  release(key?: string): void {
    if (key === undefined || this.#hold?.endsOn(key)) this.#end();
  }

  /** The key was meant for something else. */
  interrupt(key: string): void {
    if (this.#hold?.endsOn(key)) this.#end(this.#actions.discard);
  }

  force(reason: 'timeout' | 'reset'): void {
    if (!this.#hold) return;
    this.#actions.forced(reason);
    this.#end();
  }

  #end(finish = this.#actions.stop): void {
    const hold = this.#hold;
    if (!hold) return;
    this.#hold = null;
    this.#endedAt = performance.now();
    hold.stopTimers();
    if (hold.recording) finish();
    else this.#actions.cancel();
  }
}
