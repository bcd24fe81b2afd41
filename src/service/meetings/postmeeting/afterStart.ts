import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { type MeetingAudioMeta, NO_ENGINE } from '../../../shared/meetings/audioMeta.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { turnTaker } from '../../core/inTurns.ts';
import { getFFmpegPath } from '../../speech/audio/ffmpegUtils.ts';
import { readTrack } from '../engines/wavFiles.ts';
import { lacksWords } from '../pass/keepNoteWords.ts';
import type { PassEngines } from './passEngines.ts';
import type { PostMeetingNeeds } from './postMeetingNeeds.ts';
import type { ReprocessQueue } from './reprocessQueue.ts';

const REQUEUE_AFTER_MS = 15_000;
const A_DAY_MS = 86_400_000;
/** Later, so that it lines up behind those passes. */
const REFRESH_AFTER_MS = 30_000;

type Needs = Pick<PostMeetingNeeds, 'archive' | 'database' | 'speakers' | 'log' | 'logger'> & {
  queue: ReprocessQueue;
  engines: Pick<PassEngines, 'canRunPass'>;
};

/** Takes up what an earlier run left undone. Answers how to call it off. */
export function scheduleAfterStart(needs: Needs): () => void {
  const requeue = () =>
    requeueUnprocessedMeetings(needs).catch((error) =>
      needs.logger.warn('Meeting reprocess re-queue failed', { error: messageOf(error) }, 'meeting-audio'),
    );
  const timers = [
    setTimeout(requeue, REQUEUE_AFTER_MS).unref(),
    setTimeout(() => refreshFingerprints(needs), REFRESH_AFTER_MS).unref(),
  ];
  return () => timers.forEach(clearTimeout);
}

/** A note in Recently deleted is left for its restore. */
async function requeueUnprocessedMeetings({ archive, database, queue, engines }: Needs): Promise<void> {
  if (!engines.canRunPass()) return;
  const endStep = turnTaker();
  for (const noteId of archive.unprocessedNoteIds()) {
    const note = database.notes.getNote(noteId);
    const meta = archive.read(noteId);
    if (note && !note.deleted_at && meta && !queue.holds(noteId)) {
      if (wasLeftUndone(note, meta)) queue.queueMeetingReprocess(noteId);
      else archive.markReprocessSkipped(noteId, NO_ENGINE);
    }
    await endStep();
  }
}

/**
 * Earlier versions did not write down that a meeting had no engine, and a later model is no reason to rewrite it. What they
 * recorded right before the update was only waiting for its turn.
 */
const wasLeftUndone = (note: NoteItem, meta: MeetingAudioMeta): boolean =>
  meta.pendingRequest !== undefined ||
  meta.sessions.some(({ text, archivedAt = '' }) => text || Date.parse(archivedAt) > Date.now() - A_DAY_MS) ||
  lacksWords(note, meta);

function refreshFingerprints({ speakers, queue, log }: Needs): void {
  if (!speakers.embedder()) return;
  void queue.chain.run(async () => {
    try {
      const outcome = await speakers.refreshFingerprints({
        waitIdle: () => queue.waitForMeetingRecordingsToStop(),
        readTrack: (path) => readTrack(getFFmpegPath(), path),
        log,
      });
      if (outcome.refreshed > 0) log('fingerprint-refresh-done', outcome);
    } catch (error) {
      log('fingerprint-refresh-failed', { error: messageOf(error) });
    }
  });
}
