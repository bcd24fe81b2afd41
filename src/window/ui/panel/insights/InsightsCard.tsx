/*
 * Gives the Insights cards their common frame and a small bar chart that several of them put
 * inside it. Both only draw what they are given; the callers translate and format the texts.
 */
import { Fragment, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';

interface InsightsCardProps {
  label: string;
  headline?: string;
  /** Trails the headline, in a fainter ink. */
  detail?: string;
  children: ReactNode;
}

/**
 * The detail is drawn inside the headline's paragraph, so a card without a headline shows no
 * detail either.
 */
export function InsightsCard({ label, headline, detail, children }: InsightsCardProps) {
  const { t } = useTranslation();
  return (
    <section className="page-card min-w-0 space-y-4 p-6">
      <h2 className="kit-eyebrow">{label}</h2>
      {headline && (
        <p className="wrap-anywhere text-pretty font-display text-xl">
          {headline}
          {t('common.sentenceGap')}
          <span className="text-muted-foreground">{detail}</span>
        </p>
      )}
      {children}
    </section>
  );
}

interface Bar {
  key: string;
  label: ReactNode;
  /** From 0 to 1. */
  share: number;
  value: string;
  faint?: boolean;
}

/**
 * Each row is a fragment, not an element, so that its three cells share the columns of one grid
 * and line up between rows. A share of 0.25 fills 25% of the track; it is not clamped here. An
 * empty list leaves an empty grid, which CSS hides.
 */
export const Bars = ({ bars }: { bars: readonly Bar[] }) => (
  <div className="grid grid-cols-[auto_1fr_auto] items-center gap-x-4 gap-y-2.5 text-[13px] empty:hidden">
    {bars.map(({ key, label, share, value, faint }) => (
      <Fragment key={key}>
        <span className="text-muted-foreground">{label}</span>
        <span className="flex h-2 overflow-hidden rounded-full bg-surface-3">
          <span
            className={faint ? 'bg-foreground/30' : 'bg-foreground'}
            style={{ width: `${share * 100}%` }}
          />
        </span>
        <span className="text-end tabular-nums">{value}</span>
      </Fragment>
    ))}
  </div>
);
