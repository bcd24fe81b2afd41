/*
 * Records the computer's sound on Linux through a PipeWire helper program that `CaptureHelper`
 * launches and stops. Before a launch the helper is probed for what it can do, unless the last
 * answer was already a yes. A failed probe does not throw but becomes a capability with an error
 * text, and `start` then fails with that text.
 */
import { singleFlight } from '../../../shared/async/singleFlight.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { CaptureHelper, probeHelper } from './captureHelper.ts';
import { findHelper, type HelperDialect, type HelperNeeds, makeExecutable } from './helperRun.ts';

const HELPER = 'linux-system-audio-helper';

const DIALECT: HelperDialect = {
  tag: 'LinuxAudioManager',
  startTimeoutMs: 15_000,
  stopTimeoutMs: 5000,
  endsBy: 'signal',
  timedOut: 'Timed out starting Linux PipeWire system audio capture.',
  failed: 'Linux PipeWire system audio capture failed',
  exitedBeforeStart: (how) => `Linux PipeWire audio helper exited before start ${how}.`,
  // Never null, so even an exit with code 0 during a capture is reported as an error. An exit that
  // `stop` asked for is not, because the run has left its running phase by then.
  exitedUnexpectedly: ({ how }) => `Linux PipeWire audio helper exited unexpectedly ${how}.`,
};

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

/**
 * `available` needs all three flags at once. `Number.isFinite` converts nothing, so a version sent
 * as the text "4" ends as null.
 */
const toCapability = (answer: Record<string, unknown>, isInstalled = true) => ({
  isInstalled,
  available: Boolean(answer.ok && answer.supportsSystemAudio && answer.supportsNativeCapture),
  portalVersion: Number.isFinite(answer.portalVersion) ? Number(answer.portalVersion) : null,
  supportsPersistMode: Boolean(answer.supportsPersistMode),
  supportsRestoreToken: Boolean(answer.supportsRestoreToken),
  supportsPersistentPortalGrant: false,
  supportsNativeCapture: Boolean(answer.supportsNativeCapture),
  supportsPersistentGrant: false,
  supportsSystemAudio: Boolean(answer.supportsSystemAudio),
  error: textOf(answer.error),
  source: textOf(answer.source),
});

type Capability = ReturnType<typeof toCapability>;

/** The computer's sound on Linux. */
export class LinuxAudioManager extends CaptureHelper {
  readonly #needs: HelperNeeds;
  #capability: Capability | undefined;

  constructor(needs: HelperNeeds) {
    // `this.#needs` is not set until `super` returns, so the command line goes in as a function
    // that is first called at a launch.
    super({ dialect: DIALECT, logger: needs.logger, commandLine: () => this.#commandLine() });
    this.#needs = needs;
  }

  /** Only a yes is kept: started at login, the application can be up before the sound server. */
  async getCapability({ force = false } = {}): Promise<Capability> {
    if (this.#needs.platform !== 'linux') return toCapability({ error: 'Not running on Linux.' });
    if (force || !this.#capability?.available) this.#capability = await this.#probe();
    return this.#capability;
  }

  readonly #probe = singleFlight(async () => {
    try {
      return toCapability(await probeHelper(this.#program(), 'Linux PipeWire helper'));
    } catch (failure) {
      const error = messageOf(failure);
      this.#needs.logger.warn('[LinuxAudioManager] Capability probe failed', { error }, 'meeting');
      // Looks for the file again, to tell a missing helper from one that is there but failed its
      // probe.
      return toCapability({ error }, findHelper(HELPER, this.#needs) !== null);
    }
  });

  async #commandLine() {
    const { available, error } = await this.getCapability();
    if (!available) throw new Error(error || 'Linux PipeWire system audio helper is unavailable.');
    return { program: this.#program(), args: ['start'] };
  }

  #program(): string {
    const path = findHelper(HELPER, this.#needs);
    if (!path) throw new Error('Linux PipeWire system audio helper binary not found.');
    return makeExecutable(path);
  }
}
