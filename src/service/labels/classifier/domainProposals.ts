import type { LabelProposal } from '../../../shared/bridge/labelRecords.ts';
import { groupBy } from '../../../shared/groupBy.ts';
import type { LinkKey } from '../../storage/labels/labelPasses.ts';
import type { DescribedNote } from './noteFeatures.ts';

const MIN_MEETINGS = 3;
const MAX_PROPOSALS = 8;

/** As in "example.co.uk". */
const COMPOUND_SUFFIXES: ReadonlySet<string> = new Set(['co', 'com', 'org', 'net', 'ac', 'gov', 'edu']);

/** "Acme Rocket Works" for "mail.acme-rocket_works.test". */
export function nameFromDomain(domain: string): string {
  const [last = '', second, third] = domain.toLowerCase().split('.').filter(Boolean).reverse();
  const isCompound = third && second && COMPOUND_SUFFIXES.has(second) && last.length === 2;
  return (isCompound ? third : (second ?? last))
    .split(/[-_]+/)
    .filter(Boolean)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');
}

/** The domains of invitees that recur, and whose meetings no label covers yet; the most frequent first. */
export function proposeDomainLabels(
  notes: readonly DescribedNote[],
  labels: ReadonlyArray<{ name: string }>,
  applied: readonly LinkKey[],
): LabelProposal[] {
  const taken = new Set(labels.map(({ name }) => name.trim().toLowerCase()));
  const linksByNote = groupBy(applied, ({ noteId }) => noteId);
  const isCovered = (meetings: ReadonlyArray<{ id: number }>) => {
    const links = meetings.flatMap(({ id }) => linksByNote.get(id) ?? []);
    return [...groupBy(links, ({ labelId }) => labelId).values()].some(
      ({ length }) => 2 * length > meetings.length,
    );
  };
  const sightings = notes.flatMap(({ id, features }) =>
    [...features.values()]
      .filter(({ kind }) => kind === 'domain')
      .map(({ label }) => ({ id, domain: label })),
  );
  return [...groupBy(sightings, ({ domain }) => domain)]
    .filter(([, meetings]) => meetings.length >= MIN_MEETINGS && !isCovered(meetings))
    .map(([domain, meetings]) => ({ domain, name: nameFromDomain(domain), count: meetings.length }))
    .filter(({ name }) => name !== '' && !taken.has(name.toLowerCase()))
    .sort((one, other) => other.count - one.count || (one.domain < other.domain ? -1 : 1))
    .slice(0, MAX_PROPOSALS);
}
