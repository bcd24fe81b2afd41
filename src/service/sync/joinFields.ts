/*
 * Joins two versions of a record field by field, measured against the version they have in common.
 * joinFields runs each name through joinValues, which settles a field that only one side changed
 * and hands a real conflict to a join: one from JOINS, or else joinIfLists, which merges lists and
 * otherwise keeps the winner's value. The order common, winner, loser holds throughout, and
 * swapping it changes the outcome.
 */
import { type Fields, fieldsOf, listOf, parseJson, textOf } from '../../shared/looseJson.ts';
import { anchorPatch, mergeMetaPatch, parseTranscriptMeta } from '../../shared/meetings/view/index.ts';
import { isSame } from './syncPayload.ts';

type Versions<Value> = readonly [common: Value, winner: Value, loser: Value];

const eachOf = <Value, Result>(
  [common, winner, loser]: Versions<Value>,
  read: (value: Value) => Result,
): Versions<Result> => [read(common), read(winner), read(loser)];

type Join = (...versions: Versions<unknown>) => unknown;

/** With what either has added, and without what either has taken out. */
function joinLists(...[common, winner, loser]: Versions<readonly unknown[]>): unknown[] {
  const isIn = (list: readonly unknown[], value: unknown) => list.some((other) => isSame(other, value));
  // With common [a, b], winner [a, c] and loser [a, b, d], the first filter keeps a and c, the
  // second adds d, and b goes because the winner took it out.
  return [
    ...winner.filter((value) => isIn(loser, value) || !isIn(common, value)),
    ...loser.filter((value) => !isIn(winner, value) && !isIn(common, value)),
  ];
}

/**
 * A missing or null value passes as a list, so a list that one side lacks can still be joined.
 */
const isList = (value: unknown): boolean => (value ?? null) === null || Array.isArray(value);

const joinIfLists: Join = (...versions) =>
  versions.every(isList) ? joinLists(...eachOf(versions, listOf)) : versions[1];

function joinValues(versions: Versions<unknown>, join = joinIfLists): unknown {
  const [common, winner, loser] = versions;
  if (isSame(winner, common)) return loser;
  return isSame(loser, common) || isSame(loser, winner) ? winner : join(...versions);
}

const joinAttendees: Join = (...texts) =>
  JSON.stringify(joinLists(...eachOf(texts, (text) => listOf(parseJson(textOf(text))))));

/** Pins, ticked actions and all else that is kept beside a transcript. Their times count from one anchor then. */
const joinTranscriptMeta: Join = (...stored) => {
  const texts = eachOf(stored, textOf);
  const anchor = joinValues(eachOf(texts, (text) => parseTranscriptMeta(text).timelineAnchor));
  const metas = eachOf(texts, (text): Fields => {
    const patch = anchorPatch(parseTranscriptMeta(text), typeof anchor === 'number' ? anchor : null);
    return mergeMetaPatch(fieldsOf(parseJson(text)), patch);
  });
  const [common, winner, loser] = metas;
  const names = new Set([winner, loser, common].flatMap(Object.keys));
  const joined = [...names].map((name) => [name, joinValues(eachOf(metas, (meta) => meta[name]))]);
  return JSON.stringify(Object.fromEntries(joined));
};

/**
 * Both hold their data as JSON text. Without an entry here joinIfLists would see strings, not
 * lists, and keep the winner's text whole.
 */
const JOINS: Readonly<Record<string, Join>> = {
  participants: joinAttendees,
  transcriptMeta: joinTranscriptMeta,
};

/** Each for itself. Of what both have changed, and what can't be joined, the winner's stands. */
export const joinFields = (names: readonly string[], ...versions: Versions<Fields>): Fields =>
  Object.fromEntries(
    names.map((name) => [
      name,
      joinValues(
        eachOf(versions, (version) => version[name]),
        JOINS[name],
      ),
    ]),
  );
