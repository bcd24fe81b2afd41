import type { SpeakerCorrection } from '../../../shared/bridge/speakerRecords.ts';
import type { TranscriptSegment } from '../../../shared/meetings/transcript/segmentFields.ts';
import {
  parseTranscriptSegments,
  serializeTranscriptSegments,
} from '../../../shared/meetings/transcript/transcriptSegments.ts';
import { returnSpeakers } from '../../../shared/meetings/view/index.ts';
import { bridge } from '../../bridge/index.ts';

export interface DoneNaming {
  noteId: number;
  voices: string[];
  /** As they were. */
  lines: readonly TranscriptSegment[];
  corrections: ReadonlyArray<SpeakerCorrection | null | undefined>;
}

/** Reads the note anew: its page may be closed by now. */
export async function takeBackNaming({ noteId, voices, lines, corrections }: DoneNaming) {
  const answer = await bridge.takeBackSpeakerMappings(noteId, voices);
  if (!answer.success) return answer;
  for (const correction of corrections)
    if (correction) await bridge.speakerCorrectionUndo({ id: correction.id });
  const note = await bridge.getNote(noteId);
  const segments = returnSpeakers(parseTranscriptSegments(note?.transcript), lines);
  const transcript = serializeTranscriptSegments(segments);
  const saved = await bridge.updateNote(noteId, { transcript }, { origin: 'typing' });
  return saved.success ? answer : { ...saved, success: false as const };
}
