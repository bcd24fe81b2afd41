/*
 * Registers two groups of handlers on the hub, one for dictations and one for their recordings.
 * Reads go straight to the history or the audio store, while saving, deleting and clearing go
 * through the archive. An edit of the text is written to the history directly. New retention
 * settings and a completed dictation also start a rebuild of the counters, which runs beside the
 * answer.
 */
import { dictationAudioMembers, historyMembers } from '../../../shared/bridge/history.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { toIpcFailure } from '../../core/hub/ipcFailure.ts';
import type { ArchiveNeeds, DictationArchive } from './dictationArchive.ts';
import type { DictationRetention } from './dictationRetention.ts';

/**
 * The history, the audio store and the logger come from the archive's own needs. Its push is
 * dropped because no handler here sends anything by itself.
 */
interface HistoryChannelNeeds extends Omit<ArchiveNeeds, 'push'> {
  archive: DictationArchive;
  retention: Pick<DictationRetention, 'accept'>;
  /** Every window sends the retention settings; only the pill's count. */
  pill(): ShellWindow | null;
  rebuildCounters(): Promise<void>;
  revealPath(path: string): Promise<boolean>;
}

export function registerHistoryChannels(hub: Hub, needs: HistoryChannelNeeds): void {
  const { history, audio, archive, retention, pill, revealPath, logger } = needs;
  hub.handle(historyMembers, {
    saveTranscription: (_window, text, rawText, options) => archive.saveTranscription(text, rawText, options),
    getTranscriptions: (_window, limit, options) => history.getTranscriptions(limit, options),
    getTranscriptionById: (_window, id) => history.getTranscriptionById(id),
    deleteTranscription: (_window, id) => archive.deleteTranscriptionInternal(id),
    clearTranscriptions: () => archive.clearTranscriptions(),
    // A failed write is logged and returned as a value instead of rejecting the call. After a
    // successful one the row is read again, so the answer shows what is stored.
    updateTranscriptionText: (_window, id, text, rawText) => {
      try {
        history.updateTranscriptionText(id, text, rawText);
        return { success: true, transcription: history.getTranscriptionById(id) ?? undefined };
      } catch (error) {
        logger.error('Failed to update transcription text', error);
        return toIpcFailure(error);
      }
    },
    countExpiredHistory: (_window, days) => ({
      ...history.countExpiredBefore(days),
      recordings: audio.getStorageUsage(days),
    }),
    syncRetentionSettings: async (window, settings) => {
      // With no pill open this holds for any window, and the settings are ignored.
      if (window !== pill()) return;
      // Awaited first, so a rejection here leaves the counters as they are.
      await retention.accept(settings);
      void needs.rebuildCounters();
    },
  });

  // Taken out of the members, so the call below registers no handler for it.
  const { mergeAudioSegments: _merge, ...kept } = dictationAudioMembers;
  hub.handle(kept, {
    saveTranscriptionAudio: (_window, id, recording, metadata) =>
      archive.saveTranscriptionAudio(id, recording, metadata),
    getAudioPath: (_window, id) => audio.getAudioPath(id),
    showAudioInFolder: async (_window, id) => {
      const path = audio.getAudioPath(id);
      if (path !== null) await revealPath(path);
      // Success means that a path was found, whatever revealPath answered.
      return { success: path !== null };
    },
    getAudioBuffer: (_window, id) => audio.getAudioBuffer(id),
    deleteTranscriptionAudio: (_window, id) => archive.deleteTranscriptionAudio(id),
    getAudioStorageUsage: () => ({ ...audio.getStorageUsage(), unheardCount: audio.countUnheard() }),
    deleteAllAudio: () => archive.deleteAllAudio(),
    completeTranscription: (_window, id, heard) => {
      const answer = archive.completeTranscription(id, heard);
      // A dictation that had failed is counted now
      void needs.rebuildCounters();
      return answer;
    },
    restoreFormerText: (_window, id) => archive.restoreFormerText(id),
  });
}
