import { type Fields, fieldsOf, listOf, parseJson, textOf } from '../../shared/looseJson.ts';
import { anchorPatch, mergeMetaPatch, parseTranscriptMeta } from '../../shared/meetings/view/index.ts';
import { isSame } from './syncPayload.ts';

type Versions<Value> = readonly [common: Value, winner: Value, loser: Value];

const eachOf = <Value, Result>(
  [common, winner, loser]: Versions<Value>,
  read: (value: Value) => Result,
): Versions<Result> => [read(common), read(winner), read(loser)];

/** Where only one has changed it, that one decides. */
export const joinValues = <Value>(...[common, winner, loser]: Versions<Value>): Value =>
  isSame(winner, common) ? loser : winner;

/** With what either has added, and without what either has taken out. */
function joinLists(...[common, winner, loser]: Versions<readonly unknown[]>): unknown[] {
  const isIn = (list: readonly unknown[], value: unknown) => list.some((other) => isSame(other, value));
  return [
    ...winner.filter((value) => isIn(loser, value) || !isIn(common, value)),
    ...loser.filter((value) => !isIn(winner, value) && !isIn(common, value)),
  ];
}

const isList = (value: unknown): boolean => value === undefined || Array.isArray(value);

/** Pins, ticked actions and all else that is kept beside a transcript, each for itself. Their times count from one anchor then. */
export function joinTranscriptMeta(...versions: Versions<unknown>): string | null {
  const stored = eachOf(versions, textOf);
  const anchor = joinValues(...eachOf(stored, (text) => parseTranscriptMeta(text).timelineAnchor)) ?? null;
  const metas = eachOf(
    stored,
    (text): Fields =>
      mergeMetaPatch(fieldsOf(parseJson(text)), anchorPatch(parseTranscriptMeta(text), anchor)),
  );
  const names = [...new Set(metas.flatMap(Object.keys))];
  const joined = names.map((name) => {
    const values = eachOf(metas, (meta) => meta[name]);
    return [name, values.every(isList) ? joinLists(...eachOf(values, listOf)) : joinValues(...values)];
  });
  return names.length > 0 ? JSON.stringify(Object.fromEntries(joined)) : null;
}
