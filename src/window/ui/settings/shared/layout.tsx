import type { ReactNode } from 'react';
import { classNames } from '../../kit/classNames.ts';
import type { Icon } from '../../kit/icons/index.ts';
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
        {meta && <div className="settings-note ms-auto">{meta}</div>}
      </div>
    )}
    {children}
  </section>
);

export const SettingsCard = ({ tone, className, children }: Placed & { tone?: 'danger' }) => (
  <div data-tone={tone} className={classNames('settings-card', className)}>
    {children}
  </div>
);

/** The usual section: one card of rows. */
export const SettingsCardSection = ({ children, ...section }: SettingsPageSectionProps) => (
  <SettingsPageSection {...section}>
    <SettingsCard>{children}</SettingsCard>
  </SettingsPageSection>
);

export interface SettingsPageRowProps extends Placed {
  id?: string;
  title: ReactNode;
  description?: ReactNode;
  lead?: ReactNode;
  /** Only dims the row: its controls are disabled by whoever draws them. */
  disabled?: boolean;
  /** A sub-option of the row above. */
  nested?: boolean;
}

export const SettingsPageRow = ({
  id,
  title,
  description,
  lead,
  disabled,
  nested,
  className,
  children,
}: SettingsPageRowProps) => (
  <div
    id={id}
    data-settings-anchor={id}
    data-nested={nested || undefined}
    aria-disabled={disabled || undefined}
    className={classNames('settings-row', className)}
  >
    {lead}
    <div className="settings-row-text">
      <div className="settings-row-title">{title}</div>
      {description && <div className="settings-note mt-px">{description}</div>}
    </div>
    {children && <div className="settings-row-controls">{children}</div>}
  </div>
);

export const SettingsTile = ({ children }: Placed) => (
  <span
    aria-hidden="true"
    className="settings-tile grid size-8 flex-none place-items-center rounded-lg border border-border bg-surface-2 text-muted-foreground"
  >
    {children}
  </span>
);

export const SettingsIconTile = ({ icon: TileIcon }: { icon: Icon }) => (
  <SettingsTile>
    <TileIcon size={16} />
  </SettingsTile>
);

export const SettingsDividedBlock = ({ className, children }: Placed) => (
  <div className={classNames('settings-divided px-4 py-3.5', className)}>{children}</div>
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

/** A plainer card, for views outside the settings. */
export const SettingsPanel = ({ className, children }: Placed) => (
  <div className={classNames('settings-card divide-y divide-border-subtle', className)}>{children}</div>
);

export const SettingsPanelRow = ({ className, children }: Placed) => (
  <div className={classNames('px-4 py-3', className)}>{children}</div>
);

export const SettingsRow = ({
  label,
  description,
  className,
  children,
}: Placed & { label: ReactNode; description?: ReactNode }) => (
  <div className={classNames('flex items-center gap-4', className)}>
    <div className="min-w-0 flex-1">
      <div className="settings-row-title">{label}</div>
      {description && <div className="settings-note mt-px">{description}</div>}
    </div>
    <div className="flex-none">{children}</div>
  </div>
);
