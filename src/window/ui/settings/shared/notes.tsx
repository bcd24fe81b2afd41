import type { ReactNode } from 'react';
import { classNames } from '../../kit/classNames.ts';
import { CheckIcon, WarningIcon } from '../../kit/icons/index.ts';

interface NoteProps {
  className?: string;
  children: ReactNode;
}

/** A quiet line under a card or a field. */
export const SettingsFootnote = ({ className, children }: NoteProps) => (
  <p className={classNames('settings-note px-0.5', className)}>{children}</p>
);

export const SettingsBadge = ({ children }: NoteProps) => (
  <span className="whitespace-nowrap rounded-full bg-surface-3 px-2 font-medium text-[11px]/[18px] text-muted-foreground">
    {children}
  </span>
);

export const SettingsSuccessNote = ({ children }: NoteProps) => (
  <span className="inline-flex items-center gap-1.5 font-medium text-success text-xs">
    <CheckIcon size={14} />
    {children}
  </span>
);

export const SettingsErrorText = ({ className, children }: NoteProps) => (
  <p role="alert" className={classNames('wrap-anywhere text-destructive text-xs', className)}>
    {children}
  </p>
);

export const SettingsWarningText = ({ className, children }: NoteProps) => (
  <p className={classNames('flex gap-1.5 text-warning text-xs/[17px]', className)}>
    <WarningIcon size={13} className="mt-0.5 flex-none" />
    <span className="min-w-0">{children}</span>
  </p>
);

/** A block of a card, under the row that it warns about. */
export const SettingsWarningStrip = ({ action, children }: NoteProps & { action?: ReactNode }) => (
  <div role="status" className="settings-divided flex items-center gap-3 bg-[#d9a441]/8 px-4 py-2.5">
    <SettingsWarningText className="flex-1">{children}</SettingsWarningText>
    {action}
  </div>
);

/** Stands in a translated sentence for a value that keeps its own direction, such as a hotkey or a path. */
export const BIDI_VALUE = '__ORVANE_BIDI_VALUE__';

export function BidiText({
  text,
  value,
  dir = 'ltr',
}: {
  text: string;
  value: ReactNode;
  dir?: 'ltr' | 'rtl' | 'auto';
}) {
  const at = text.indexOf(BIDI_VALUE);
  if (at < 0) return text;
  return (
    <>
      {text.slice(0, at)}
      <bdi dir={dir}>{value}</bdi>
      <BidiText text={text.slice(at + BIDI_VALUE.length)} value={value} dir={dir} />
    </>
  );
}

/** A path or an address on a line of its own. */
export const PathText = ({ children }: NoteProps) => (
  <span className="block break-all font-mono text-[11px]">
    <bdi dir="ltr">{children}</bdi>
  </span>
);

export const PreformattedText = ({
  text,
  dir = 'ltr',
  className,
}: {
  text: string;
  dir?: 'ltr' | 'auto';
  className?: string;
}) => (
  <pre
    dir={dir}
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by keys
    tabIndex={0}
    className={classNames(
      'settings-focus wrap-anywhere max-h-72 select-text overflow-y-auto whitespace-pre-wrap rounded-lg border border-border bg-surface-2 px-3 py-2.5 font-mono text-[11.5px]/[17px]',
      className,
    )}
  >
    {text}
  </pre>
);
