import { lstatSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, isAbsolute, join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { isSpeakerTurn, isTimedWord, type TimedWord } from '../../../shared/meetings/words/timedWords.ts';

export const STAGES_DIR = 'stages';

/** The two slow steps of a pass, kept for each track so that one can be done again without the other. */
export interface Stages {
  words: {
    engineId: string;
    /** The speech model behind the engine. */
    model?: string | undefined;
    /** Seconds that the words were moved by to be on the aligner's clock. */
    clockOffset: number | null;
    words: TimedWord[];
  };
  speakers: {
    diarizerId: string | null;
    /** Null: the diarizer detected how many. */
    params: { numSpeakers: number | null };
    segments: DiarizationSegment[];
  };
}

type Kind = keyof Stages;

const isListOf = <Item>(list: unknown, isItem: (value: unknown) => value is Item): list is Item[] =>
  Array.isArray(list) && list.every(isItem);

const PARSERS: { [Name in Kind]: (stored: Record<string, unknown>) => Stages[Name] | null } = {
  words: ({ engineId, model, clockOffset, words }) =>
    typeof engineId === 'string' && isListOf(words, isTimedWord)
      ? {
          engineId,
          ...(typeof model === 'string' && { model }),
          clockOffset: Number.isFinite(clockOffset) ? Number(clockOffset) : null,
          words,
        }
      : null,
  speakers: ({ diarizerId, params, segments }) => {
    if (!isListOf(segments, isSpeakerTurn)) return null;
    const { numSpeakers } = Object(params);
    return {
      diarizerId: typeof diarizerId === 'string' ? diarizerId : null,
      params: { numSpeakers: Number.isSafeInteger(numSpeakers) ? numSpeakers : null },
      segments,
    };
  },
};

export function stagePath(sessionDir: string, kind: Kind | 'pieces', track: MeetingTrackKind): string {
  if (!isAbsolute(sessionDir)) throw new Error('Stage cache needs an absolute session directory');
  return join(sessionDir, STAGES_DIR, `${kind}-${track}.json`);
}

export const isLinked = (path: string): boolean =>
  [dirname(path), path].some((step) => attempt(() => lstatSync(step).isSymbolicLink(), false));

/** A broken one counts as missing, and its step runs again. */
export function readStage<Name extends Kind>(
  sessionDir: string,
  kind: Name,
  track: MeetingTrackKind,
): (Stages[Name] & { createdAt: string | null }) | null {
  const path = stagePath(sessionDir, kind, track);
  if (isLinked(path)) return null;
  const stored = Object(attempt(() => JSON.parse(readFileSync(path, 'utf8')), null));
  const stage = PARSERS[kind](stored);
  return stage && { ...stage, createdAt: typeof stored.createdAt === 'string' ? stored.createdAt : null };
}

export function writeStage<Name extends Kind>(
  sessionDir: string,
  kind: Name,
  track: MeetingTrackKind,
  stage: Stages[Name],
): void {
  const path = stagePath(sessionDir, kind, track);
  if (isLinked(path)) throw new Error('Refusing a symlinked stage cache');
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(`${path}.tmp`, JSON.stringify({ ...stage, createdAt: new Date().toISOString() }));
  renameSync(`${path}.tmp`, path);
}
