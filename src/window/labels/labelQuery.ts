/**
 * Reads a "label:" filter out of a search text and finds the label it means, and separately
 * proposes labels whose name holds the typed text. Both compare names in one normalised form, so
 * case, outer spaces and the way accents are encoded make no difference.
 */
type Named = { name: string };

interface LabelQuery<Label> {
  /** What follows "label:"; null when the search has no such filter. */
  token: string | null;
  label: Label | null;
  /** The rest of the search. */
  text: string;
}

/**
 * The filter must stand at the start or after a space, so "nolabel:acme" is plain text. Quotes
 * allow a name with spaces.
 */
const LABEL_QUERY_PATTERN = /(?<=^|\s)label:(?:"([^"]*)"|(\S*))/i;

export const normalizeLabelName = (name: string): string => name.normalize('NFC').trim().toLocaleLowerCase();

/** The label of that name, or the only one that begins so. */
function findLabel<Label extends Named>(labels: readonly Label[], token: string): Label | null {
  const wanted = normalizeLabelName(token);
  // Every name starts with an empty string, so without this check "label:" would pick a label
  // whenever there is just one.
  const begun = wanted ? labels.filter(({ name }) => normalizeLabelName(name).startsWith(wanted)) : [];
  const exact = begun.find(({ name }) => normalizeLabelName(name) === wanted);
  return exact ?? (begun.length === 1 ? (begun[0] ?? null) : null);
}

export function parseLabelQuery<Label extends Named>(
  query: string,
  labels: readonly Label[],
): LabelQuery<Label> {
  const match = LABEL_QUERY_PATTERN.exec(query);
  if (!match) return { token: null, label: null, text: query.trim() };
  const token = (match[1] ?? match[2] ?? '').trim();
  const text = query.replace(LABEL_QUERY_PATTERN, '').replace(/\s+/g, ' ').trim();
  return { token, label: findLabel(labels, token), text };
}

export function matchLabelsForQuery<Label extends Named>(
  labels: readonly Label[],
  query: string,
  most = 4,
): Label[] {
  const wanted = normalizeLabelName(query);
  // Whoever is already typing the filter gets no proposals.
  if (!wanted || wanted.startsWith('label:')) return [];
  return labels.filter(({ name }) => normalizeLabelName(name).includes(wanted)).slice(0, most);
}
