/*
 * Keeps dictation rows and their recordings on disk in agreement and broadcasts new, changed and
 * deleted dictations to the windows. Each operation works on the history and the audio store
 * handed in through the constructor, and the row that the history gives back is what the windows
 * receive. The synchronous methods pass their broadcasts to afterAnswer, so a caller holds its
 * answer before the windows hear of the change. Where a row and its file both go, the file goes
 * first, because its name is derived from the row. Removing only recordings sends no broadcast
 * from here.
 */
import type { RetryResult, TranscriptionItem } from '../../../shared/bridge/history.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Push } from '../../core/hub/hub.ts';
import { afterAnswer } from '../afterAnswer.ts';
import { positiveIdOrNull } from '../values.ts';
import type { AudioStorageManager } from './audioStorageManager.ts';
import type { DictationHistory } from './dictationHistory.ts';

export interface ArchiveNeeds {
  history: DictationHistory;
  audio: AudioStorageManager;
  push: Push;
  logger: Logger;
}

interface AudioMetadata {
  durationMs?: number;
  provider?: string;
  model?: string;
}

/**
 * Written over the audio columns once a recording is deleted, so that its duration, provider and
 * model go together with the flag.
 */
const NO_AUDIO = { hasAudio: false, audioDurationMs: null, provider: null, model: null };

/** Keeps the row of a dictation and its recording in step, and tells the windows. */
export class DictationArchive {
  /** Told of the moment at which its dictation began, and of its name. */
  onAudioStored: (startedAt: string, recording: string) => void = () => undefined;
  readonly #needs: ArchiveNeeds;

  constructor(needs: ArchiveNeeds) {
    this.#needs = needs;
  }

  saveTranscription(...dictation: Parameters<DictationHistory['saveTranscription']>) {
    const saved = this.#needs.history.saveTranscription(...dictation);
    afterAnswer(() => this.#needs.push.broadcastToWindows('onTranscriptionAdded', saved.transcription));
    return saved;
  }

  deleteTranscriptionInternal(id: number): { success: boolean; id: number } {
    const { history, audio, push } = this.#needs;
    audio.deleteAudio(id);
    const deleted = history.deleteTranscription(id);
    // A second deletion of the same id finds no row, answers success: false and broadcasts
    // nothing.
    if (deleted.success) afterAnswer(() => push.broadcastToWindows('onTranscriptionDeleted', { id }));
    return deleted;
  }

  clearTranscriptions(): { cleared: number; success: true } {
    const { history, audio, push } = this.#needs;
    audio.deleteAllAudio();
    const answer = history.clearTranscriptions();
    // Clearing the history also empties the analytics events, so the windows are told of both.
    afterAnswer(() => {
      push.broadcastToWindows('onTranscriptionsCleared', { cleared: answer.cleared });
      push.broadcastToWindows('onAnalyticsChanged');
    });
    return answer;
  }

  /** The row says that it has a recording only once the recording is on the disk. */
  async saveTranscriptionAudio(
    id: number,
    recording: Uint8Array,
    metadata: AudioMetadata = {},
  ): Promise<IpcResult & { path?: string }> {
    const { history, audio, push } = this.#needs;
    // Refuses an unusable id, such as 0, 1.5, null or the string '1', before anything is written
    // to the disk.
    if (positiveIdOrNull(id) === null) return { success: false };
    // Read before the await: if the row is deleted while the file is being written, its name can
    // no longer be derived.
    const name = history.recordingNameOf(id);
    const saved = await audio.saveAudio(id, recording, this.#row(id)?.timestamp ?? null);
    if (!saved.success) return saved;
    history.updateTranscriptionAudio(id, {
      hasAudio: true,
      audioDurationMs: metadata.durationMs || null,
      provider: metadata.provider || null,
      model: metadata.model || null,
    });
    // Reads the row again, both to broadcast its new state and to learn whether it still exists,
    // since the UPDATE above passes silently over a missing row.
    const transcription = this.#row(id);
    if (!transcription) {
      // The user deleted the dictation in the meantime; its recording would lie there unseen.
      if (name) audio.deleteRecordings([name]);
      return { success: false };
    }
    if (name) this.onAudioStored(transcription.timestamp, name);
    push.broadcastToWindows('onTranscriptionUpdated', transcription);
    return saved;
  }

  completeTranscription(...dictation: Parameters<DictationHistory['completeTranscription']>): RetryResult {
    return this.#tellChange(this.#needs.history.completeTranscription(...dictation));
  }

  restoreFormerText(id: number): RetryResult {
    return this.#tellChange(this.#needs.history.restoreFormerText(id));
  }

  deleteTranscriptionAudio(id: number): IpcResult {
    const deleted = this.#needs.audio.deleteAudio(id);
    // If the file could not be deleted, the row goes on saying that it has a recording.
    if (deleted.success) this.#needs.history.updateTranscriptionAudio(id, NO_AUDIO);
    return deleted;
  }

  deleteAllAudio(): { deleted: number } {
    const { history, audio, logger } = this.#needs;
    const answer = audio.deleteAllAudio();
    // By now the files have been dealt with, so a failure to clear the flags is logged and the
    // caller still gets its count.
    try {
      history.clearAllAudioFlags();
    } catch (error) {
      logger.error('Failed to clear audio flags after delete-all', error);
    }
    return answer;
  }

  /**
   * Turns the null that the history returns for a missing row into a failure with a message key; a
   * row is broadcast and returned as it is.
   */
  #tellChange(transcription: TranscriptionItem | null): RetryResult {
    if (!transcription) {
      const messageKey = 'hooks.audioRecording.reasons.deleted';
      return { success: false, error: 'The dictation was deleted in the meantime', messageKey };
    }
    afterAnswer(() => this.#needs.push.broadcastToWindows('onTranscriptionUpdated', transcription));
    return { success: true, transcription };
  }

  #row(id: number): TranscriptionItem | null {
    return this.#needs.history.getTranscriptionById(id);
  }
}
