import { messageOf } from '../../../shared/messageOf.ts';
import { turnTaker } from '../../core/inTurns.ts';
import { getFFmpegPath } from '../../speech/audio/ffmpegUtils.ts';
import { readTrack } from '../engines/wavFiles.ts';
import type { PassEngines } from './passEngines.ts';
import type { PostMeetingNeeds } from './postMeetingNeeds.ts';
import type { ReprocessQueue } from './reprocessQueue.ts';

const REQUEUE_AFTER_MS = 15_000;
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
    if (database.notes.isLive(noteId) && !queue.holds(noteId)) queue.queueMeetingReprocess(noteId);
    await endStep();
  }
}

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
