/*
 * Builds the list that a label picker shows for a query. Without a query the labels used last lead
 * and the rest follow by name; with one, matches at the start of a name come before matches
 * further in, and an option to create the label may close the list.
 */
import type { LabelItem } from '../../shared/bridge/labelRecords.ts';
import { cleanLabelName } from '../../shared/labels/labelLimits.ts';
import { normalizeLabelName } from './labelQuery.ts';

export type LabelPickerOption =
  { kind: 'label'; label: LabelItem; attached: boolean } | { kind: 'create'; name: string };

const RECENT = 3;

function recentFirst(byName: readonly LabelItem[]): LabelItem[] {
  // The dates are compared as text, which sorts rightly while they are written from year down to
  // second.
  const recent = byName
    .filter(({ last_used_at }) => last_used_at)
    .sort((one, other) => (other.last_used_at ?? '').localeCompare(one.last_used_at ?? ''))
    .slice(0, RECENT);
  return [...recent, ...byName.filter((label) => !recent.includes(label))];
}

/** The labels that begin with the query, those that hold it, and a new one unless the name is taken. */
export function buildLabelPickerOptions(
  labels: readonly LabelItem[],
  query: string,
  attachedIds: readonly number[] = [],
): LabelPickerOption[] {
  const name = cleanLabelName(query);
  const wanted = normalizeLabelName(name);
  const byName = labels.toSorted((one, other) => one.name.localeCompare(other.name));
  const option = (label: LabelItem): LabelPickerOption => ({
    kind: 'label',
    label,
    attached: attachedIds.includes(label.id),
  });
  // This must come before the search: an empty string is found at 0 in every name, and a nameless
  // label would be offered.
  if (!wanted) return recentFirst(byName).map(option);
  const place = (label: LabelItem) => normalizeLabelName(label.name).indexOf(wanted);
  const found = [
    ...byName.filter((label) => place(label) === 0),
    ...byName.filter((label) => place(label) > 0),
  ];
  // Looking through the matches is enough, as a label of the same name is itself a match at 0.
  const isTaken = found.some((label) => normalizeLabelName(label.name) === wanted);
  return isTaken ? found.map(option) : [...found.map(option), { kind: 'create', name }];
}
