import type { NoteText } from '../../../shared/bridge/noteRecords.ts';
import { insertByTime } from '../../../shared/meetings/transcript/joinTranscripts.ts';
import type { TranscriptSegment } from '../../../shared/meetings/transcript/segmentFields.ts';
import {
  parseTranscriptSegments,
  serializeTranscriptSegments,
} from '../../../shared/meetings/transcript/transcriptSegments.ts';
import { stillStands } from './missedTexts.ts';

const linesOf = (transcript: string): TranscriptSegment[] =>
  transcript.startsWith('[')
    ? parseTranscriptSegments(transcript)
    : [{ id: 'text', source: 'mic', text: transcript }];

/** All that stands in a text now, and below it what only an earlier version held. A transcript keeps to its times. */
export function addedBelow(name: NoteText, now: string, earlier: string): string {
  if (name === 'transcript' && [now, earlier].some((transcript) => transcript.startsWith('['))) {
    const lines = linesOf(now);
    const missing = linesOf(earlier).filter(({ text }) => !lines.some((line) => line.text === text));
    return serializeTranscriptSegments(missing.reduce(insertByTime, lines));
  }
  const paragraphs = earlier.split(/\n\s*\n/).filter((paragraph) => !stillStands(paragraph, now));
  return paragraphs.length === 0 ? now : [now.trimEnd(), ...paragraphs].join('\n\n');
}
