import type { ReactNode } from 'react';
import { Card } from '../../kit/cards/index.ts';
import { classNames } from '../../kit/classNames.ts';
import '../../kit/kit.css';
import './settings.css';

interface Placed {
  className?: string;
  children?: ReactNode;
}

export const SettingsPageHeader = ({
  id,
  title,
  description,
  action,
}: {
  /** Where its action is a setting that the search leads to. */
  id?: string;
  title: string;
  description?: string;
  action?: ReactNode;
}) => (
  <header id={id} data-settings-anchor={id} className="flex items-end justify-between gap-6">
    <div className="min-w-0">
      <h1 className="font-display text-[30px]/9 tracking-tight">{title}</h1>
      {description && <p className="mt-1 text-pretty text-muted-foreground">{description}</p>}
    </div>
    {action}
  </header>
);

interface SettingsPageSectionProps extends Placed {
  /** Search results and links lead to it. */
  id?: string;
  label?: string;
  meta?: ReactNode;
}

export const SettingsPageSection = ({ id, label, meta, className, children }: SettingsPageSectionProps) => (
  <section
    id={id}
    data-settings-anchor={id}
    className={classNames('mt-[30px] flex flex-col gap-2.5', className)}
  >
    {(label || meta) && (
      <div className="flex flex-wrap items-baseline justify-between gap-x-4 px-0.5">
        {label && <h2 className="kit-eyebrow">{label}</h2>}
        {meta && <div className="kit-note ms-auto">{meta}</div>}
      </div>
    )}
    {children}
  </section>
);

/** The usual section: one card of rows. */
export const SettingsCardSection = ({ children, ...section }: SettingsPageSectionProps) => (
  <SettingsPageSection {...section}>
    <Card>{children}</Card>
  </SettingsPageSection>
);

export const SettingsEyebrow = ({ className, children }: Placed) => (
  <p className={classNames('kit-eyebrow', className)}>{children}</p>
);

export const TitledSection = ({ title, children }: Placed & { title: string }) => (
  <section className="flex flex-col gap-2">
    <h3 className="kit-eyebrow">{title}</h3>
    {children}
  </section>
);
