import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { CaptureFolder, RecoverRecording } from './captureFolder.ts';

interface CaptureRecoveryNeeds {
  folder: Pick<CaptureFolder, 'recordNames' | 'recover'>;
  recoverRecording: RecoverRecording;
  /** Whether a meeting runs, or is still on its way into the archive. */
  isBusy(): boolean;
  logger: Logger;
}

/** Encoding an hour of sound in vain takes a minute. */
const LOOK_AGAIN_MS = 10 * 60_000;

/** Archives what a crash or a quit cut short, and what the archive could not take, as on a full disk. */
export class CaptureRecovery {
  readonly #needs: CaptureRecoveryNeeds;
  readonly #ofEarlierRuns: Promise<string[]>;
  #timer: NodeJS.Timeout | undefined;

  /** Lists what lies there before this run can add its own. */
  constructor(needs: CaptureRecoveryNeeds) {
    this.#needs = needs;
    this.#ofEarlierRuns = needs.folder.recordNames();
  }

  async start(): Promise<void> {
    this.#timer = setInterval(() => this.#lookAgain(), LOOK_AGAIN_MS).unref();
    await this.#recover(await this.#ofEarlierRuns);
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  /** Only while nothing records is all that lies there left over. */
  async #lookAgain(): Promise<void> {
    const names = await this.#needs.folder.recordNames();
    if (!this.#needs.isBusy()) await this.#recover(names);
  }

  async #recover(names: readonly string[]): Promise<void> {
    const { folder, recoverRecording, logger } = this.#needs;
    for (const name of names) {
      await folder
        .recover(name, recoverRecording)
        .catch((error) =>
          logger.warn('A recording could not be recovered', { name, error: messageOf(error) }),
        );
    }
  }
}
