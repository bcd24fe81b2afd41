import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { SegmentRecorder } from '../audio/segmentRecorder.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import type { RecordingSettings } from '../recordingSettings.ts';

export interface SafeCopyNeeds {
  getSettings: () => RecordingSettings;
  bridge: Pick<RecordingBridge, 'keepRecording' | 'releaseRecording'>;
  logger: Logger;
}

/** A running recording's copy on the disk, until the history has it: no crash may lose what was said. */
export class SafeCopy {
  readonly #needs: SafeCopyNeeds;
  readonly #startedAt: string;
  readonly #sending = new SerialQueue();
  #isKept: boolean;
  #segments = 0;
  #hasFailed = false;

  constructor(needs: SafeCopyNeeds, startedAt: number) {
    this.#needs = needs;
    this.#startedAt = new Date(startedAt).toISOString();
    const { dataRetentionEnabled, audioRetentionDays } = needs.getSettings();
    this.#isKept = dataRetentionEnabled && audioRetentionDays > 0;
  }

  /** Each microphone of the recording has a recorder of its own. */
  follow(recorder: Pick<SegmentRecorder, 'follow'>): void {
    const segment = this.#segments++;
    recorder.follow((piece) => {
      if (this.#isKept) void this.#sending.run(() => this.#keep(segment, piece));
    });
  }

  readonly release = (): void => {
    if (!this.#isKept) return;
    this.#isKept = false;
    void this.#sending.run(async () => this.#needs.bridge.releaseRecording(this.#startedAt));
  };

  async #keep(segment: number, piece: Blob): Promise<void> {
    const { bridge, logger } = this.#needs;
    try {
      await bridge.keepRecording(this.#startedAt, segment, new Uint8Array(await piece.arrayBuffer()));
    } catch (error) {
      // On a full disk, a long dictation would fill the log as well
      if (!this.#hasFailed) logger.warn('Failed to keep a recording safe', { error: String(error) }, 'audio');
      this.#hasFailed = true;
    }
  }
}
