/*
 * Finds library items that hold the same recording and picks one of each group to keep. One
 * generator pairs meetings that stopped at nearly the same moment with nearly the same length, the
 * other pairs items whose audio files match. findDuplicates merges the pairs into groups, so a
 * chain of pairs becomes one group, and then sorts each group to choose the kept item, by key when
 * all figures are equal.
 */
import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';
import { attempt } from '../../../../shared/attempt.ts';
import { groupBy } from '../../../../shared/groupBy.ts';
import { type LibraryItem, type LocatedTrack, largerFirst } from './libraryItem.ts';

const STOP_WINDOW_MS = 2000;
const DURATION_TOLERANCE_SECONDS = 1;
const SLICE_BYTES = 1 << 20;

interface DuplicateGroup {
  reason: 'same-time' | 'same-file';
  kept: LibraryItem;
  dropped: LibraryItem[];
}

type Pair = [LibraryItem, LibraryItem];

/** Of its size, its first and its last megabyte. */
function fingerprintFile({ path, size }: LocatedTrack): string {
  const hash = createHash('sha256').update(String(size));
  const [file, slice] = [openSync(path, 'r'), Buffer.alloc(SLICE_BYTES)];
  try {
    // The second offset is at least one slice, so the two reads do not overlap. A file of 1.5
    // slices is read from 0 and from 1; for a file of up to one slice the second read gets
    // nothing.
    for (const offset of [0, Math.max(SLICE_BYTES, size - SLICE_BYTES)]) {
      hash.update(slice.subarray(0, readSync(file, slice, 0, SLICE_BYTES, offset)));
    }
    return hash.digest('hex');
  } finally {
    closeSync(file);
  }
}

function* sameTimePairs(items: readonly LibraryItem[]): Generator<Pair> {
  const endOf = ({ endedAt }: LibraryItem) => endedAt ?? 0;
  const meetings = items
    .filter(({ kind, endedAt }) => kind === 'meeting' && endedAt !== null)
    .sort((one, other) => endOf(one) - endOf(other));
  let recent: LibraryItem[] = [];
  for (const item of meetings) {
    // Meetings come in order of their end, so one that is out of the window for this item is out
    // for all later ones too.
    recent = recent.filter((earlier) => endOf(item) - endOf(earlier) <= STOP_WINDOW_MS);
    for (const earlier of recent) {
      if (Math.abs(earlier.durationSeconds - item.durationSeconds) <= DURATION_TOLERANCE_SECONDS)
        yield [earlier, item];
    }
    recent.push(item);
  }
}

/** Only files whose sizes are the same are read. */
function* sameFilePairs(items: readonly LibraryItem[]): Generator<Pair> {
  // Leaves out groups of one and items with an empty key: those without tracks and those whose
  // files could not be read.
  const alike = (some: readonly LibraryItem[], keyOf: (item: LibraryItem) => string) =>
    [...groupBy(some, keyOf)].flatMap(([key, group]) => (key !== '' && group.length > 1 ? [group] : []));
  for (const sized of alike(items, ({ tracks }) =>
    tracks.map(({ name, size }) => `${name}=${size}`).join(),
  )) {
    for (const [first, ...copies] of alike(sized, ({ tracks }) =>
      attempt(() => tracks.map(fingerprintFile).join(), ''),
    )) {
      for (const copy of copies) if (first) yield [first, copy];
    }
  }
}

const richerFirst = largerFirst(({ lineCount, tracks }: LibraryItem) => [
  lineCount > 0,
  tracks.length,
  lineCount,
]);

/** Items that are one recording, and which of them to keep. A copy of a copy belongs to the same group. */
export function findDuplicates(items: readonly LibraryItem[]): DuplicateGroup[] {
  const groups = new Map<LibraryItem, Pick<DuplicateGroup, 'reason'> & { members: LibraryItem[] }>();
  const join = (pairs: Iterable<Pair>, reason: DuplicateGroup['reason']) => {
    for (const [one, other] of pairs) {
      const group = groups.get(one) ?? { reason, members: [one] };
      // Takes over the whole group of `other`, or nothing when both are already together;
      // otherwise members would be listed twice.
      const joining = groups.get(other) === group ? [] : (groups.get(other)?.members ?? [other]);
      group.members.push(...joining);
      for (const member of [one, ...joining]) groups.set(member, group);
    }
  };
  join(sameTimePairs(items), 'same-time');
  join(sameFilePairs(items), 'same-file');
  // Members of a group share one object, so the Set holds each group once.
  return [...new Set(groups.values())].flatMap(({ reason, members }) => {
    const [kept, ...dropped] = members.sort(
      (one, other) => richerFirst(one, other) || (one.key < other.key ? -1 : 1),
    );
    return kept ? { reason, kept, dropped } : [];
  });
}
