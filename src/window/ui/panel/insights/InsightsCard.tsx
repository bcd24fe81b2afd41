import type { ReactNode } from 'react';
import { classNames } from '../../kit/classNames.ts';
import { CARD } from '../home/parts.tsx';

interface InsightsCardProps {
  label: string;
  headline?: string;
  /** Trails the headline, in a fainter ink. */
  detail?: string;
  className?: string;
  children: ReactNode;
}

export const InsightsCard = ({ label, headline, detail, className, children }: InsightsCardProps) => (
  <section className={classNames(CARD, 'min-w-0 space-y-4 p-6', className)}>
    <h2 className="kit-eyebrow">{label}</h2>
    {headline && (
      <p className="wrap-anywhere text-pretty font-display text-xl">
        {headline} <span className="text-muted-foreground">{detail}</span>
      </p>
    )}
    {children}
  </section>
);

/** `share` runs from 0 to 1. */
export const BarRow = ({
  label,
  share,
  value,
  faint,
}: {
  label: string;
  share: number;
  value: string;
  faint?: boolean;
}) => (
  <div className="flex items-center gap-3 text-[13px]">
    <span className="w-24 flex-none text-muted-foreground">{label}</span>
    <span className="flex h-2 flex-1 overflow-hidden rounded-full bg-surface-3">
      <span className={faint ? 'bg-foreground/30' : 'bg-foreground'} style={{ width: `${share * 100}%` }} />
    </span>
    <span className="w-10 text-end tabular-nums">{value}</span>
  </div>
);
