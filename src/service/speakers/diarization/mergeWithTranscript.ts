import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { buildMergedCandidates, isRepeatOf } from '../../../shared/meetings/transcript/transcriptText.ts';
import {
  type MeetingTrackKind,
  type StoredTranscriptSegment,
  YOU_SPEAKER_KEY,
} from '../../../shared/meetings/transcriptSegment.ts';
import { applyConfirmedSpeaker } from '../../../shared/speakers/speakerAssignmentPolicy.ts';
import { nearestTurn, renumberSpeakers, talkSeconds } from './diarizationPolicy.ts';

/** A line of a live transcript, with what the microphone's gate noticed about it. */
export interface LiveLine extends StoredTranscriptSegment {
  likelyRenderBleed?: boolean;
  hasBleedEvidence?: boolean;
  suppressionReason?: string | null;
}

const ECHO_WINDOW_SECONDS = 6;
const ECHO_MERGE_LIMIT = 3;
const LAST_LINE_SECONDS = 2.5;

/** Drops the microphone's lines that only repeat the call. Times are seconds. */
export function dedupeMicAgainstSystem<Line extends LiveLine>(lines: readonly Line[]): Line[] {
  const call = lines.filter(({ source, text }) => source === 'system' && text);
  const isEcho = ({ source, text, timestamp, ...gate }: Line) => {
    const isDoubleTalk = gate.suppressionReason === 'double_talk';
    if (source !== 'mic' || !text || !(isDoubleTalk || gate.likelyRenderBleed || gate.hasBleedEvidence))
      return false;
    const around = { segments: call, timestamp, windowMs: ECHO_WINDOW_SECONDS, mergeLimit: ECHO_MERGE_LIMIT };
    return buildMergedCandidates(around).some((said) => isRepeatOf(said, text, { relaxed: isDoubleTalk }));
  };
  return lines.filter((line) => !isEcho(line));
}

/** One voice on the microphone is the user talking alone, not a stranger. */
export const isUserAlone = (
  turns: readonly DiarizationSegment[],
  diarizedSource: MeetingTrackKind,
): boolean => diarizedSource === 'mic' && talkSeconds(turns).size === 1;

function turnOf(
  turns: readonly DiarizationSegment[],
  start: number,
  end: number,
): DiarizationSegment | undefined {
  let best: DiarizationSegment | undefined;
  let most = 0;
  for (const turn of turns) {
    const overlap = Math.min(end, turn.end) - Math.max(start, turn.start);
    if (overlap > most) [best, most] = [turn, overlap];
  }
  return best ?? nearestTurn(turns, (start + end) / 2);
}

/** Answers copies of the lines, each with its speaker. Their times are seconds on the diarized audio. */
export function mergeWithTranscript<Line extends LiveLine>(
  transcript: readonly Line[],
  diarized: readonly DiarizationSegment[],
  {
    diarizedSource = 'system',
    firstNumber = 0,
  }: { diarizedSource?: MeetingTrackKind; firstNumber?: number } = {},
): Line[] {
  const lines = dedupeMicAgainstSystem(transcript).map((line) => ({ ...line }));
  if (diarized.length === 0) return lines;
  const assign = (line: Line, speaker?: string) =>
    applyConfirmedSpeaker(line, { speaker, speakerIsPlaceholder: false });
  const alone = isUserAlone(diarized, diarizedSource);
  if (diarizedSource === 'system' || alone) {
    for (const line of lines) if (line.source === 'mic') assign(line, YOU_SPEAKER_KEY);
  }
  if (alone) return lines;
  const turns = renumberSpeakers(diarized, firstNumber);
  const timed = lines.flatMap((line) =>
    line.source === diarizedSource && typeof line.timestamp === 'number'
      ? [{ line, start: line.timestamp }]
      : [],
  );
  for (const [position, { line, start }] of timed.entries()) {
    assign(line, turnOf(turns, start, timed[position + 1]?.start ?? start + LAST_LINE_SECONDS)?.speaker);
  }
  return lines;
}
