import type { ByokFileTranscriptionResult } from '../../../shared/bridge/cloudSpeech.ts';
import { codedError } from '../../../shared/codedError.ts';
import { REMOTE_PREFIX, REMOTE_UNKNOWN } from '../../meetings/alignment/records.ts';
import type { TrackTranscription } from '../../meetings/pass/passOptions.ts';

/** What a provider answers, or an engine that times no words. */
export type FileAnswer = ByokFileTranscriptionResult;

type Piece = NonNullable<FileAnswer['segments']>[number];

const isTimed = ({ text, start, end }: Piece): boolean =>
  typeof text === 'string' && Number.isFinite(start) && Number.isFinite(end) && start >= 0 && end > start;

export const hasTimes = ({ segments = [] }: FileAnswer): boolean =>
  segments.length > 0 && segments.every(isTimed);

/** A provider's own speakers become voices of the call, numbered as they first speak. */
function separatedByProvider(pieces: readonly Piece[]): TrackTranscription {
  const labels = [...new Set(pieces.map(({ speaker }) => speaker))];
  return {
    speakerSegments: pieces.map(({ start, end, speaker = '' }) => ({ start, end, speaker })),
    transcriptSegments: pieces.map(({ text, start, end, speaker }) => ({
      text,
      timestamp: start,
      end,
      speaker: `${REMOTE_PREFIX}${labels.indexOf(speaker)}`,
      afterCall: false,
    })),
  };
}

/** The answer as a pass takes it: pieces that it aligns like words, or finished lines. */
export function trackTranscriptionOf(
  answer: FileAnswer,
  { durationSeconds, wantsSpeakers }: { durationSeconds: number; wantsSpeakers: boolean },
): TrackTranscription {
  const { success, error, text = '', segments = [], diarized } = answer;
  if (!success) throw codedError(error || 'Transcription failed', answer);
  if (!hasTimes(answer)) {
    const line = { text, timestamp: 0, end: durationSeconds, speaker: REMOTE_UNKNOWN, afterCall: false };
    return { transcriptSegments: [line] };
  }
  const words = segments.map(({ text: word, start, end }) => ({ word, start, end, isLine: true as const }));
  return { words, ...(diarized && wantsSpeakers && separatedByProvider(segments)) };
}
