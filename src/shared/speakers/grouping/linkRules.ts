/** For each split that an item took part in, the side that it is on. */
export type SplitSides = ReadonlyMap<number, number>;

/** What limits which others an item, or a cluster of items, may join. */
export interface ClusterState {
  notes: ReadonlySet<number>;
  /** How many saved profiles are in it. */
  profiles: number;
  /** It is one of these people; null where no calendar says. */
  invitees: ReadonlySet<string> | null;
  splits: SplitSides | undefined;
}

export interface GroupedItem extends ClusterState {
  key: string;
  /** Of length 1. */
  vector: Float32Array;
  lowEvidence: boolean;
  /** Only a voice is ever moved. */
  kind: 'voice' | 'profile';
}

function shareAny<Value>(a: ReadonlySet<Value>, b: ReadonlySet<Value>): boolean {
  const [few, many] = a.size <= b.size ? [a, b] : [b, a];
  for (const value of few) if (many.has(value)) return true;
  return false;
}

/** Why two clusters can never be one person; null where they can. */
export function cannotLink(
  a: ClusterState,
  b: ClusterState,
): 'same-note' | 'two-profiles' | 'calendar' | 'split' | null {
  // Two people who sound alike are more common than a diarizer that splits one.
  if (shareAny(a.notes, b.notes)) return 'same-note';
  if (a.profiles > 0 && b.profiles > 0) return 'two-profiles';
  if (a.invitees && b.invitees && !shareAny(a.invitees, b.invitees)) return 'calendar';
  for (const [id, side] of a.splits ?? []) if ((b.splits?.get(id) ?? side) !== side) return 'split';
  return null;
}

/** The people on whom all calendars agree; null where none says anything. */
export function commonInvitees(parts: readonly ClusterState[]): ReadonlySet<string> | null {
  const [first, ...others] = parts.map(({ invitees }) => invitees).filter((invitees) => invitees !== null);
  return first ? new Set([...first].filter((email) => others.every((other) => other.has(email)))) : null;
}

export const mergeConstraints = (parts: readonly ClusterState[]): ClusterState => ({
  notes: new Set(parts.flatMap(({ notes }) => [...notes])),
  profiles: parts.reduce((sum, { profiles }) => sum + profiles, 0),
  invitees: commonInvitees(parts),
  splits: new Map(parts.flatMap(({ splits }) => [...(splits ?? [])])),
});
