import { attempt } from '../../attempt.ts';
import type { StoredTranscriptSegment } from './segmentFields.ts';

function linesOf(transcript: string | null): StoredTranscriptSegment[] {
  const lines: unknown = attempt(() => JSON.parse(transcript ?? ''), null);
  return Array.isArray(lines) ? lines.filter((line) => typeof line?.text === 'string') : [];
}

/** Marks the lines whose words are new in a transcript that the user has changed. */
export function markEditedLines(before: string | null, after: string): string {
  const known = new Set(linesOf(before).map(({ text }) => text));
  const lines = linesOf(after);
  if (lines.every(({ text }) => known.has(text))) return after;
  return JSON.stringify(lines.map((line) => (known.has(line.text) ? line : { ...line, textEdited: true })));
}
