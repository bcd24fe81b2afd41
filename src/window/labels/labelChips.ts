import { LABEL_COLORS, type LabelColor, type NoteLabelLink } from '../../shared/bridge/labelRecords.ts';
import { DEFAULT_LABEL_COLOR, isLabelColor } from '../../shared/labels/labelColors.ts';

/** `auto` was applied by the classifier and is not confirmed yet. */
export type LabelChipKind = 'applied' | 'auto' | 'suggested';

export interface LabelChipItem {
  id: number;
  name: string;
  color: LabelColor;
  kind: LabelChipKind;
}

export const LABEL_COLOR_KEYS: Readonly<Record<LabelColor, string>> = {
  slate: 'labels.colors.slate',
  sage: 'labels.colors.sage',
  clay: 'labels.colors.clay',
  ochre: 'labels.colors.ochre',
  plum: 'labels.colors.plum',
  teal: 'labels.colors.teal',
  rust: 'labels.colors.rust',
  sky: 'labels.colors.sky',
};

export const labelColorVar = (color: string): string =>
  `var(--label-${isLabelColor(color) ? color : DEFAULT_LABEL_COLOR})`;

/** So many places further in the palette, which wraps round. */
export const colorAfter = (color: LabelColor, steps = 1): LabelColor =>
  LABEL_COLORS.at((LABEL_COLORS.indexOf(color) + steps) % LABEL_COLORS.length) ?? DEFAULT_LABEL_COLOR;

/** Only the classifier has spoken for it. */
export const isUnconfirmed = ({
  source,
  confirmed_at,
}: Pick<NoteLabelLink, 'source' | 'confirmed_at'>): boolean => source === 'auto' && !confirmed_at;

export function chipKind(link: NoteLabelLink): LabelChipKind {
  if (link.state === 'suggested') return 'suggested';
  return isUnconfirmed(link) ? 'auto' : 'applied';
}

const byName = (one: NoteLabelLink, other: NoteLabelLink) => one.name.localeCompare(other.name);
const byScore = (one: NoteLabelLink, other: NoteLabelLink) =>
  (other.score ?? 0) - (one.score ?? 0) || byName(one, other);

/** The applied ones by name, then the suggestions, the likeliest first. */
export const sortNoteLinks = (links: readonly NoteLabelLink[]): NoteLabelLink[] => [
  ...links.filter(({ state }) => state === 'applied').sort(byName),
  ...links.filter(({ state }) => state === 'suggested').sort(byScore),
];

/** The first applied labels of a note, and how many more it has. */
export function noteChipSummary(links: readonly NoteLabelLink[] = [], most = 2) {
  const applied = sortNoteLinks(links).filter(({ state }) => state === 'applied');
  const chips = applied.slice(0, most).map(
    (link): LabelChipItem => ({
      id: link.label_id,
      name: link.name,
      color: link.color,
      kind: chipKind(link),
    }),
  );
  return { chips, hidden: applied.length - chips.length };
}
