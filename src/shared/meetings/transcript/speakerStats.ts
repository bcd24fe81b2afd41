import { groupBy } from '../../groupBy.ts';
import type { TranscriptTurn } from './transcriptTurns.ts';

export interface SpeakerStat {
  speakerKey: string;
  seconds: number;
  /** Of everyone's talk time, 0 to 1. */
  share: number;
  turnCount: number;
  firstTurnId: string;
  longestTurnId: string;
}

export interface TimelineSpan {
  speakerKey: string;
  start: number;
  end: number;
  turnId: string;
}

type Turn = Pick<TranscriptTurn, 'id' | 'speakerKey' | 'start' | 'end'>;

const SPAN_MERGE_GAP_SECONDS = 3;
const SPAN_MIN_SECONDS = 0.5;

const durationOf = ({ start, end }: Pick<Turn, 'start' | 'end'>): number => Math.max(0, end - start);
const talkTime = (turns: readonly Turn[]): number => turns.reduce((sum, turn) => sum + durationOf(turn), 0);

/** Most talk time first. */
export function speakerStats(turns: readonly Turn[]): SpeakerStat[] {
  const total = talkTime(turns);
  return [...groupBy(turns, (turn) => turn.speakerKey)]
    .map(([speakerKey, own]) => ({
      speakerKey,
      seconds: talkTime(own),
      share: total > 0 ? talkTime(own) / total : 0,
      turnCount: own.length,
      firstTurnId: own.reduce((first) => first).id,
      longestTurnId: own.reduce((longest, turn) => (durationOf(turn) > durationOf(longest) ? turn : longest))
        .id,
    }))
    .sort((a, b) => b.seconds - a.seconds);
}

function mergeNeighbours(spans: readonly TimelineSpan[]): TimelineSpan[] {
  const merged: TimelineSpan[] = [];
  for (const span of spans) {
    const last = merged.at(-1);
    if (last?.speakerKey === span.speakerKey && span.start - last.end < SPAN_MERGE_GAP_SECONDS) {
      last.end = Math.max(last.end, span.end);
    } else {
      merged.push({ ...span });
    }
  }
  return merged;
}

/** The bar of who spoke when. A dropped blip can bring two spans of one speaker together, so they merge twice. */
export function timelineSpans(turns: readonly Turn[]): { spans: TimelineSpan[]; total: number } {
  const spans = turns.map(({ speakerKey, start, end, id }) => ({ speakerKey, start, end, turnId: id }));
  return {
    spans: mergeNeighbours(mergeNeighbours(spans).filter((span) => durationOf(span) >= SPAN_MIN_SECONDS)),
    total: turns.reduce((latest, turn) => Math.max(latest, turn.end), 0),
  };
}
