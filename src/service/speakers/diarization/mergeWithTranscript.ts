import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { TimeIndex } from '../../../shared/meetings/timeIndex.ts';
import {
  type MeetingTrackKind,
  type StoredTranscriptSegment,
  YOU_SPEAKER_KEY,
} from '../../../shared/meetings/transcript/segmentFields.ts';
import { buildMergedCandidates, isRepeatOf } from '../../../shared/meetings/transcript/transcriptText.ts';
import { applyConfirmedSpeaker } from '../../../shared/speakers/speakerAssignmentPolicy.ts';
import { mapInTurns } from '../../core/inTurns.ts';
import { renumberSpeakers, talkSeconds } from './diarizationPolicy.ts';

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
async function dedupeMicAgainstSystem<Line extends LiveLine>(lines: readonly Line[]): Promise<Line[]> {
  const call = lines.filter(({ source, text }) => source === 'system' && text);
  const isEcho = ({ source, text, timestamp, ...gate }: Line) => {
    const isDoubleTalk = gate.suppressionReason === 'double_talk';
    if (source !== 'mic' || !text || !(isDoubleTalk || gate.likelyRenderBleed || gate.hasBleedEvidence))
      return false;
    const around = { segments: call, timestamp, windowMs: ECHO_WINDOW_SECONDS, mergeLimit: ECHO_MERGE_LIMIT };
    return buildMergedCandidates(around).some((said) => isRepeatOf(said, text, { relaxed: isDoubleTalk }));
  };
  const echoes = await mapInTurns(lines, isEcho);
  return lines.filter((_line, index) => !echoes[index]);
}

/** One voice on the microphone is the user talking alone, not a stranger. */
export const isUserAlone = (
  turns: readonly DiarizationSegment[],
  diarizedSource: MeetingTrackKind,
): boolean => diarizedSource === 'mic' && talkSeconds(turns).size === 1;

/** Answers copies of the lines, each with its speaker. Their times are seconds on the diarized audio. */
export async function mergeWithTranscript<Line extends LiveLine>(
  transcript: readonly Line[],
  diarized: readonly DiarizationSegment[],
  {
    diarizedSource = 'system',
    firstNumber = 0,
  }: { diarizedSource?: MeetingTrackKind; firstNumber?: number } = {},
): Promise<Line[]> {
  const lines = (await dedupeMicAgainstSystem(transcript)).map((line) => ({ ...line }));
  if (diarized.length === 0) return lines;
  const assign = (line: Line, speaker?: string) =>
    applyConfirmedSpeaker(line, { speaker, speakerIsPlaceholder: false });
  const alone = isUserAlone(diarized, diarizedSource);
  if (diarizedSource === 'system' || alone) {
    for (const line of lines) if (line.source === 'mic') assign(line, YOU_SPEAKER_KEY);
  }
  if (alone) return lines;
  const turns = new TimeIndex(renumberSpeakers(diarized, firstNumber));
  const timed = lines.flatMap((line) =>
    line.source === diarizedSource && typeof line.timestamp === 'number'
      ? [{ line, start: line.timestamp }]
      : [],
  );
  for (const [position, { line, start }] of timed.entries()) {
    const end = timed[position + 1]?.start ?? start + LAST_LINE_SECONDS;
    assign(line, turns.fillingMost(start, end)?.speaker);
  }
  return lines;
}
