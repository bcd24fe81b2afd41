/*
 * Records the sound of Windows through a helper program, after asking that program what it can do.
 * The base class runs the helper and fetches its command line through a callback, which first
 * awaits the capability and refuses where there is none. The capability is kept as a promise
 * shared by planning and starting, and expires only after a fault that may pass.
 */
import { messageOf } from '../../../shared/messageOf.ts';
import { MEETING_STREAM_SAMPLE_RATE } from '../../../shared/speech/audioUtils.ts';
import { CaptureHelper, probeHelper } from './captureHelper.ts';
import { findHelper, type HelperDialect, type HelperNeeds } from './helperRun.ts';

interface Capability {
  available: boolean;
  supportsNativeCapture: boolean;
  supportsSystemAudio: boolean;
  error?: string;
}

type Needs = HelperNeeds & { now?: () => number };

const HELPER = 'windows-system-audio-helper.exe';
/** A passing fault of the sound system clears itself, and frequent checks still start few probes. */
const TRANSIENT_CAPABILITY_MS = 30_000;

const DIALECT: HelperDialect = {
  tag: 'WindowsLoopbackAudioManager',
  startTimeoutMs: 10_000,
  stopTimeoutMs: 3000,
  endsBy: 'end-of-input',
  timedOut: 'Timed out starting Windows system audio capture.',
  failed: 'Windows system audio capture failed',
  exitedBeforeStart: (how) => `Windows system audio helper exited before start ${how}.`,
  // After an error that was already told, the exit gets no message of its own.
  exitedUnexpectedly: ({ how, afterError }) =>
    afterError ? null : `Windows system audio helper exited unexpectedly ${how}.`,
};

const unavailable = (error: string): Capability => ({
  available: false,
  supportsNativeCapture: false,
  supportsSystemAudio: false,
  error,
});

/**
 * Support for system audio is assumed unless the answer denies it, while native capture has to be
 * confirmed: {"ok":true,"supportsNativeCapture":true} is available, {"ok":true} is not.
 */
function toCapability(answer: Record<string, unknown>): Capability {
  const supportsNativeCapture = Boolean(answer.supportsNativeCapture);
  const supportsSystemAudio = answer.supportsSystemAudio !== false;
  return {
    available: Boolean(answer.ok) && supportsNativeCapture && supportsSystemAudio,
    supportsNativeCapture,
    supportsSystemAudio,
    error: typeof answer.error === 'string' ? answer.error : undefined,
  };
}

/** The sound of all programs but this one, on every output of Windows. */
export class WindowsLoopbackAudioManager extends CaptureHelper {
  readonly #needs: Needs;
  readonly #now: () => number;
  #capability: Promise<Capability> | undefined;
  #expiresAt = Number.POSITIVE_INFINITY;

  constructor(needs: Needs) {
    // The arrow function puts off the use of `this`, which is not ready before `super` returns,
    // and of the fields set below.
    super({ dialect: DIALECT, logger: needs.logger, commandLine: () => this.#commandLine() });
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
  }

  async getCapability({ force = false } = {}): Promise<Capability> {
    if (this.#needs.platform !== 'win32') return unavailable('Not running on Windows.');
    if (force || !this.#capability || this.#now() >= this.#expiresAt) {
      // Has to precede the probe: a missing program fails before the probe's first await and sets
      // the short expiry at once, which a later reset would wipe out.
      this.#expiresAt = Number.POSITIVE_INFINITY;
      // Keeps the promise and not its result, so callers that come during a probe wait for the
      // same one.
      this.#capability = this.#probe();
    }
    return this.#capability;
  }

  /**
   * Turns failures into an unavailable capability, so the kept promise does not reject.
   */
  async #probe(): Promise<Capability> {
    try {
      const capability = toCapability(await probeHelper(this.#program(), 'Windows system audio helper'));
      // Other refusals, such as "too old", keep the endless expiry and are asked again only by
      // force.
      if (!capability.available && /activation_timeout/i.test(capability.error ?? '')) this.#askAgainSoon();
      return capability;
    } catch (failure) {
      const error = messageOf(failure);
      this.#needs.logger.warn('[WindowsLoopbackAudioManager] Capability probe failed', { error }, 'meeting');
      this.#askAgainSoon();
      return unavailable(error);
    }
  }

  #askAgainSoon(): void {
    // Counts from the end of the probe: a failure at 0 is kept until 30,000.
    this.#expiresAt = this.#now() + TRANSIENT_CAPABILITY_MS;
  }

  async #commandLine() {
    const { available, error } = await this.getCapability();
    // An empty error text also gives way to the general message.
    if (!available) throw new Error(error || 'Windows system audio helper is unavailable.');
    // Names this process as the one to leave out, so the app's own sound is not recorded.
    const args = [
      'start',
      '--exclude-pid',
      String(process.pid),
      '--sample-rate',
      String(MEETING_STREAM_SAMPLE_RATE),
    ];
    return { program: this.#program(), args };
  }

  #program(): string {
    const path = findHelper(HELPER, this.#needs);
    if (!path) throw new Error('Windows system audio helper binary not found.');
    return path;
  }
}
