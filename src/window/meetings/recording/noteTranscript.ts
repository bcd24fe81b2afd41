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
  if (segments.length > 0 || !text || attempt(() => JSON.parse(text).length === 0, false)) return segments;
  return [normalizeTranscriptSegment<TranscriptSegment>({ id: 'stored-0', text, source: 'system' })];
}

export async function writeTranscript(noteId: number, transcript: string): Promise<void> {
  const { success, error } = await bridge.updateNote(noteId, { transcript }, AS_RECORDING);
  if (!success) throw new Error(error ?? 'The note could not be saved');
}

/** What a full disk has refused, by note, and the transcript that stands there instead. */
const refused = new Map<number, { transcript: string; stored: string | null }>();

/** With what the disk has refused: a recording that goes on from less would write over the rest. */
export function wholeTranscript(noteId: number, stored: string): string {
  const lines = refused.get(noteId);
  return lines?.stored === stored ? lines.transcript : stored;
}

/** For lines that a full disk has refused. They give way to whatever else is written into the note meanwhile. */
export async function writeOnceThereIsRoom(noteId: number, transcript: string): Promise<void> {
  const readStored = async () => {
    const note = await bridge.getNote(noteId);
    return note && !note.deleted_at ? (note.transcript ?? '') : null;
  };
  const lines = { transcript, stored: await readStored() };
  refused.set(noteId, lines);
  const tryOnce = async () => {
    // The next recording of the note has met the full disk too, and brings these lines with its own
    if (refused.get(noteId) !== lines) return true;
    if (lines.stored !== null && (await readStored()) === lines.stored)
      await writeTranscript(noteId, transcript);
    return refused.delete(noteId);
  };
  do await delay(RETRY_MS);
  while (!(await transcriptTurns.run(tryOnce).catch(() => false)));
}
