import { delay } from '../../../shared/async/delay.ts';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { attempt } from '../../../shared/attempt.ts';
import type { TranscriptSegment } from '../../../shared/bridge/meetingRecords.ts';
import {
  normalizeTranscriptSegment,
  parseTranscriptSegments,
} from '../../../shared/meetings/transcript/transcriptSegments.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';

const RETRY_MS = 5000;

/** Lets the write pass while a post-meeting pass holds the note: that pass is built from these words. */
export const AS_RECORDING = { origin: 'recording' } as const;

/**
 * A start reads the note's transcript, a stop writes it, and the speakers' result does both. They take turns, or
 * one would write over what another has just added.
 */
export const transcriptTurns = new SerialQueue();

/** The lines that a recording goes on from. Plain text becomes one line, or the next save would erase it. */
export function seedSegmentsOf(stored: string | null | undefined): TranscriptSegment[] {
  const text = stored?.trim() ?? '';
  const segments = parseTranscriptSegments(text, logger);
  if (segments.length > 0 || !text || attempt(() => Array.isArray(JSON.parse(text)), false)) return segments;
  return [normalizeTranscriptSegment<TranscriptSegment>({ id: 'stored-0', text, source: 'system' })];
}

export async function writeTranscript(noteId: number, transcript: string): Promise<void> {
  const { success, error } = await bridge.updateNote(noteId, { transcript }, AS_RECORDING);
  if (!success) throw new Error(error ?? 'The note could not be saved');
}

/** For lines that a full disk has refused. They give way to whatever else is written into the note meanwhile. */
export async function writeOnceThereIsRoom(noteId: number, transcript: string): Promise<void> {
  const readStored = async () => {
    const note = await bridge.getNote(noteId);
    return note && !note.deleted_at ? (note.transcript ?? '') : null;
  };
  const before = await readStored();
  const tryOnce = async () => {
    if (before !== null && (await readStored()) === before) await writeTranscript(noteId, transcript);
    return true;
  };
  do await delay(RETRY_MS);
  while (!(await transcriptTurns.run(tryOnce).catch(() => false)));
}
