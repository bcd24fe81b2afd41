// A transcript can run to megabytes. Lists get one line and a duration of it, made here, in the service.
import { countSpokenWords } from '../../shared/insights/analytics.ts';
import { isNumber, isRecord, parseJson, textOf } from '../../shared/looseJson.ts';
import type { StoredTranscriptSegment } from '../../shared/meetings/transcript/segmentFields.ts';
import { turnsSpanSeconds } from '../../shared/meetings/view/meetingTimes.ts';
import { withoutMarks } from '../../shared/notes/withoutMarks.ts';

interface TranscriptSummary {
  durationMs: number;
  /** Null for a transcript whose times count from its own start. */
  startedAtMs: number | null;
  preview: string | null;
}

export const PREVIEW_CHARS = 220;
/** No more of a summary is looked at, so no more needs to be read. */
export const MAX_SUMMARY_CHARS = 6000;
const OPENING_LINES = 8;
const EPOCH_MS_THRESHOLD = 1e12;
const MS_PER_SPOKEN_WORD = 400;

const HEADING_OR_RULE = /^\s{0,3}#{1,6}\s|^\s*([-*_])\1{2,}\s*$/;
const BARE_LABEL = /^[^.!?]{0,40}:$/;
const TAG = /<[^>]*>/g;

/** One line of at most `max` characters and an ellipsis, cut between words where little is lost by that. */
export function clip(text: string | null | undefined, max: number): string {
  const line = (text ?? '').replace(/\s+/g, ' ').trim();
  if (line.length <= max) return line;
  const cut = line.slice(0, max).replace(/[\ud800-\udbff]$/, '');
  const lastSpace = cut.lastIndexOf(' ');
  return `${(lastSpace > 0.6 * max ? cut.slice(0, lastSpace) : cut).trimEnd()}…`;
}

/** Null for the plain text of old notes. Every line has a text, and a speaker only where that is one. */
export function parseSegments(stored: string | null | undefined): StoredTranscriptSegment[] | null {
  const list = stored?.trimStart().startsWith('[') ? parseJson(stored) : null;
  if (!Array.isArray(list)) return null;
  return list.filter(isRecord).map((line) => ({
    ...line,
    source: line.source === 'mic' ? 'mic' : 'system',
    text: textOf(line.text).trim(),
    speaker: textOf(line.speaker) || undefined,
  }));
}

export function openingOf(lines: ReadonlyArray<{ text: string }>, max: number): string {
  const opening = lines.filter(({ text }) => text).slice(0, OPENING_LINES);
  return clip(opening.map(({ text }) => text).join(' '), max);
}

/** The first paragraph that tells something. */
export function previewFromSummary(markdown: string | null | undefined): string | null {
  for (const block of textOf(markdown)
    .slice(0, MAX_SUMMARY_CHARS)
    .split(/\n\s*\n/)) {
    const lines = block.split('\n').filter((line) => !HEADING_OR_RULE.test(line));
    const paragraph = lines
      .map((line) => withoutMarks(line.replace(TAG, '')))
      .filter(Boolean)
      .join(' ');
    if (paragraph && !BARE_LABEL.test(paragraph)) return clip(paragraph, PREVIEW_CHARS);
  }
  return null;
}

/** A transcript is on one clock: a stray stamp of the other must not date a live note to 1970. */
function timingOf(segments: readonly StoredTranscriptSegment[]): Omit<TranscriptSummary, 'preview'> {
  const isEpoch = segments.some(({ timestamp }) => isNumber(timestamp) && timestamp > EPOCH_MS_THRESHOLD);
  const unitMs = isEpoch ? 1 : 1000;
  const spoken = segments.flatMap(({ timestamp, endTimestamp, text }) => {
    if (!isNumber(timestamp) || timestamp > EPOCH_MS_THRESHOLD !== isEpoch) return [];
    const start = timestamp * unitMs;
    const endMs = isNumber(endTimestamp)
      ? endTimestamp * unitMs
      : start + countSpokenWords(text) * MS_PER_SPOKEN_WORD;
    return { start: start / 1000, end: endMs / 1000 };
  });
  // Times that are no dates count from the beginning of the recording
  if (!isEpoch) spoken.push({ start: 0, end: 0 });
  const first = spoken.reduce((earliest, { start }) => Math.min(earliest, start), Number.POSITIVE_INFINITY);
  return {
    durationMs: turnsSpanSeconds(spoken) * 1000,
    startedAtMs: isEpoch ? Math.round(first * 1000) : null,
  };
}

export function summarizeTranscript(
  stored: string | null | undefined,
  audioDurationSeconds?: number | null,
): TranscriptSummary {
  const audioMs = Math.max(0, audioDurationSeconds ?? 0) * 1000;
  const segments = parseSegments(stored);
  if (!segments) {
    const durationMs = Math.round(audioMs || countSpokenWords(textOf(stored)) * MS_PER_SPOKEN_WORD);
    return { durationMs, startedAtMs: null, preview: clip(stored, PREVIEW_CHARS) || null };
  }
  const { durationMs, startedAtMs } = timingOf(segments);
  return {
    durationMs: Math.round(Math.max(durationMs, audioMs)),
    startedAtMs,
    preview: openingOf(segments, PREVIEW_CHARS) || null,
  };
}
