import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { RetentionSettings } from '../../../shared/bridge/history.ts';
import type { ArchiveNeeds } from './dictationArchive.ts';
import { applyRetentionSettings, DEFAULT_RETENTION_SETTINGS } from './retentionSettings.ts';

const SWEEP_INTERVAL = 6 * 60 * 60 * 1000;

/** Deletes dictations and recordings that are older than the user wants to keep them. */
export class DictationRetention {
  readonly #needs: ArchiveNeeds;
  readonly #timer: NodeJS.Timeout;
  readonly #sweeps = new SerialQueue();
  #settings = DEFAULT_RETENTION_SETTINGS;
  /** Before this, the settings are not the user's, and sweeping by them could delete what the user keeps. */
  #known = false;

  constructor(needs: ArchiveNeeds) {
    this.#needs = needs;
    this.#timer = setInterval(() => this.#known && this.sweep(), SWEEP_INTERVAL);
  }

  /** False too while the user's choice is not known yet. */
  get isHistoryKept(): boolean {
    return this.#known && this.#settings.dataRetentionEnabled;
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  /** The first settings count even when they equal the defaults. */
  async accept(incoming: RetentionSettings): Promise<void> {
    const { changed, settings } = applyRetentionSettings(this.#settings, Object(incoming));
    if (!changed && this.#known) return;
    this.#settings = settings;
    this.#known = true;
    await this.sweep();
  }

  sweep(): Promise<void> {
    return this.#sweeps.run(async () => {
      const { history, audio, logger } = this.#needs;
      const { audioRetentionDays, transcriptRetentionDays } = this.#settings;
      try {
        if (transcriptRetentionDays > 0) this.#deleteDictations(transcriptRetentionDays);
        if (audioRetentionDays > 0) await audio.cleanupExpiredAudio(audioRetentionDays, history);
      } catch (error) {
        logger.error('Retention cleanup failed', error);
      }
    });
  }

  #deleteDictations(days: number): void {
    const { history, audio, push } = this.#needs;
    const { ids, recordings, analyticsPurged } = history.deleteTranscriptionsExpiredBefore(days);
    if (ids.length > 0) audio.deleteRecordings(recordings);
    for (const id of ids) push.broadcastToWindows('onTranscriptionDeleted', { id });
    if (analyticsPurged > 0) push.broadcastToWindows('onAnalyticsChanged');
  }
}
