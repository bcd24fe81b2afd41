/*
 * Sums up the meetings of a period, with their number and total time in the headline and the
 * user's share of the talk as a bar for each kind of meeting. Only kinds with a known share get a
 * bar, and the same filtered list picks the sentence beside the headline.
 */
import { useTranslation } from 'react-i18next';
import type { InsightsDigest } from '../../../../shared/bridge/home.ts';
import {
  formatCount,
  formatDurationLong,
  formatPercent,
  formatUnits,
} from '../../../../shared/home/index.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import { Bars, InsightsCard } from './InsightsCard.tsx';

/**
 * Each `kind` is also the key under which `meetings` holds its figures. `alone` is the sentence
 * for when only that kind has a known share.
 */
const KINDS = [
  { kind: 'oneOnOne', label: 'insights.meetings.oneOnOne', alone: 'insights.meetings.shareOne' },
  { kind: 'group', label: 'insights.meetings.group', alone: 'insights.meetings.shareGroup' },
] as const;

export function MeetingsCard({ meetings }: Pick<InsightsDigest, 'meetings'>) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  if (meetings.count === 0) return null;
  const percent = (share: number | null) => formatPercent(share ?? 0, locale);
  const figure = (count: number) => <b className="me-0.5 text-foreground">{formatCount(count, locale)}</b>;
  // Null means that the share is unknown and drops the row; a share of 0 is a real figure and
  // stays.
  const known = KINDS.map((row) => ({ ...row, ...meetings[row.kind] })).filter(
    ({ youShare }) => youShare !== null,
  );
  // Two known kinds share one sentence. With a null share for one-on-ones and 0.25 for groups, the
  // group sentence is used and says 25%. With neither known, there is no detail.
  const detail = known.length > 1 ? 'insights.meetings.shareBoth' : known[0]?.alone;
  return (
    <InsightsCard
      label={t('insights.meetings.label')}
      headline={t('insights.meetings.headline', {
        meetings: formatUnits('meetings', meetings.count, t, locale),
        duration: formatDurationLong(meetings.seconds * 1000, t, locale),
      })}
      detail={
        detail &&
        t(detail, { one: percent(meetings.oneOnOne.youShare), group: percent(meetings.group.youShare) })
      }
    >
      <Bars
        bars={known.map(({ label, count, youShare }) => ({
          key: label,
          label: <RichTranslation text={label} count={count} nodes={{ value: figure(count) }} />,
          share: youShare ?? 0,
          value: percent(youShare),
        }))}
      />
    </InsightsCard>
  );
}
