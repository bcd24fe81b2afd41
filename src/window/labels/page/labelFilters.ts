import type { LabelListFilters } from '../../../shared/bridge/labelRecords.ts';
import { parseEventDate, startOfDay } from '../../ui/kit/dates/dateFormatting.ts';

/** In the menu's order, each with the key of its name. */
export const LABEL_DATE_RANGES = {
  '30d': 'labels.filters.last30',
  '90d': 'labels.filters.last90',
  year: 'labels.filters.thisYear',
  all: 'labels.filters.allTime',
  custom: 'labels.filters.custom',
} as const;

export type LabelDateRange = keyof typeof LABEL_DATE_RANGES;

/** As the user has set them. */
export interface LabelViewFilters
  extends Required<Pick<LabelListFilters, 'person' | 'openActions' | 'unnamed' | 'query'>> {
  range: LabelDateRange;
  /** The first and the last day of a custom range, "YYYY-MM-DD". */
  from: string | null;
  to: string | null;
}

export const DEFAULT_LABEL_FILTERS: LabelViewFilters = {
  person: null,
  range: 'all',
  from: null,
  to: null,
  openActions: false,
  unnamed: false,
  query: '',
};

export const hasActiveLabelFilters = ({
  person,
  range,
  openActions,
  unnamed,
  query,
}: LabelViewFilters): boolean =>
  person !== null || range !== 'all' || openActions || unnamed || query.trim() !== '';

/** The start of a day of the user's own, as the database writes times. */
const storedMidnight = (day: Date | null, daysLater = 0): string | null =>
  day && startOfDay(day, daysLater).toISOString().slice(0, 19).replace('T', ' ');

/** `to` is exclusive. */
export function labelRangeBounds(
  { range, from, to }: Pick<LabelViewFilters, 'range' | 'from' | 'to'>,
  now = new Date(),
): Required<Pick<LabelListFilters, 'from' | 'to'>> {
  if (range === 'all') return { from: null, to: null };
  if (range === 'year') return { from: storedMidnight(new Date(now.getFullYear(), 0, 1)), to: null };
  if (range !== 'custom') return { from: storedMidnight(now, range === '30d' ? -29 : -89), to: null };
  return {
    from: storedMidnight(parseEventDate(from ?? '')),
    to: storedMidnight(parseEventDate(to ?? ''), 1),
  };
}

export function toLabelListFilters(filters: LabelViewFilters): LabelListFilters {
  const { person, openActions, unnamed, query } = filters;
  return { person, ...labelRangeBounds(filters), openActions, unnamed, query: query.trim() };
}
