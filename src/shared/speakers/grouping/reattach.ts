import { type ClusterState, cannotLink, type GroupedItem, mergeConstraints } from './linkRules.ts';
import type { Similarity } from './pairTable.ts';

const MAX_PASSES = 3;
const NO_LENGTH = 1e-9;

interface Group {
  members: number[];
  /** Of the sum of its members' unit vectors. */
  squaredLength: number;
  constraints: ClusterState;
}

interface Measures {
  similarity: Similarity;
  /** The similarity, less what a voice of little evidence loses. */
  linkage: Similarity;
  threshold: number;
}

function sumTo(index: number, members: readonly number[], measure: Similarity): number {
  let sum = 0;
  for (const member of members) if (member !== index) sum += measure(index, member);
  return sum;
}

const cosineTo = (sum: number, squaredLength: number): number =>
  squaredLength > NO_LENGTH ? sum / Math.sqrt(squaredLength) : Number.NEGATIVE_INFINITY;

/**
 * The order of merges can strand a voice in a small cluster that may no longer join its person's main one, so each voice
 * gets one more look. The centroid decides: an average over few members would draw voices away from a large cluster.
 */
export function reattach(
  clustered: readonly number[][],
  items: readonly GroupedItem[],
  { similarity, linkage, threshold }: Measures,
): number[][] {
  const constraintsOf = (members: number[]) =>
    mergeConstraints(members.flatMap((member) => items[member] ?? []));
  const groups = clustered.map((members) => ({
    members,
    squaredLength: members.reduce((sum, member) => sum + 1 + sumTo(member, members, similarity), 0),
    constraints: constraintsOf(members),
  }));
  const groupOf = new Map(groups.flatMap((group) => group.members.map((member) => [member, group])));

  function betterGroup(index: number, voice: GroupedItem, own: Group): Group | null {
    const toOwn = sumTo(index, own.members, similarity);
    let bar = cosineTo(toOwn, own.squaredLength - 2 * toOwn - 1);
    let target: Group | null = null;
    for (const group of groups) {
      if (group === own || group.members.length === 0) continue;
      const score = cosineTo(sumTo(index, group.members, similarity), group.squaredLength);
      if (score <= bar || sumTo(index, group.members, linkage) / group.members.length < threshold) continue;
      if (!cannotLink(voice, group.constraints)) [target, bar] = [group, score];
    }
    return target;
  }

  function move(index: number, from: Group, to: Group): void {
    from.squaredLength -= 2 * sumTo(index, from.members, similarity) + 1;
    to.squaredLength += 2 * sumTo(index, to.members, similarity) + 1;
    from.members = from.members.filter((member) => member !== index);
    to.members = [...to.members, index];
    for (const group of [from, to]) group.constraints = constraintsOf(group.members);
    groupOf.set(index, to);
  }

  for (let pass = 0, moved = true; pass < MAX_PASSES && moved; pass++) {
    moved = false;
    for (const [index, item] of items.entries()) {
      const own = groupOf.get(index);
      const target = own && item.kind === 'voice' ? betterGroup(index, item, own) : null;
      if (own && target) move(index, own, target);
      moved ||= target !== null;
    }
  }
  return groups.map(({ members }) => members).filter(({ length }) => length > 0);
}
