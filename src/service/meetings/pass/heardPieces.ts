import { appendFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import { parseJson } from '../../../shared/looseJson.ts';
import { isHeardPiece } from '../../../shared/meetings/words/hearTrack.ts';
import type { HeardPieces } from '../engines/engineDeps.ts';
import { isLinked, stagePath } from './stageCache.ts';

/**
 * What a pass has heard of a track, a line for each piece, until it has heard all of it. An hour of sound takes up to an
 * hour, and whoever has one meeting after the other leaves it minutes at a time.
 */
export function heardPieces(sessionDir: string, track: MeetingTrackKind, by: string): HeardPieces {
  const path = stagePath(sessionDir, 'pieces', track);
  if (isLinked(path)) return { known: [], add: () => undefined };
  const stored = attempt(() => readFileSync(path, 'utf8').split('\n'), []);
  const [first, ...lines] = stored.map(parseJson);
  const isOfSameModel = Object(first).by === by;
  if (!isOfSameModel) {
    attempt(() => {
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, JSON.stringify({ by }));
    }, undefined);
  }
  return {
    known: isOfSameModel ? lines.filter(isHeardPiece) : [],
    // Begun on a new line, as a kill may have cut the one before it. Without it only time is lost
    add: (piece) => attempt(() => appendFileSync(path, `\n${JSON.stringify(piece)}`), undefined),
  };
}

export const forgetPieces = (sessionDir: string, track: MeetingTrackKind): void =>
  attempt(() => rmSync(stagePath(sessionDir, 'pieces', track), { force: true }), undefined);
