import type { ReactNode } from 'react';
import { classNames } from '../classNames.ts';
import { CheckIcon, WarningIcon } from '../icons/index.ts';
import '../kit.css';

interface NoteProps {
  className?: string;
  children: ReactNode;
}

/** A quiet line under a card or a field. */
export const Footnote = ({ className, children }: NoteProps) => (
  <p className={classNames('kit-note px-0.5', className)}>{children}</p>
);

export const Badge = ({ children }: NoteProps) => (
  <span className="whitespace-nowrap rounded-full bg-surface-3 px-2 font-medium text-[11px]/[18px] text-muted-foreground">
    {children}
  </span>
);

export const SuccessNote = ({ children }: NoteProps) => (
  <span className="inline-flex items-center gap-1.5 font-medium text-success text-xs">
    <CheckIcon size={14} />
    {children}
  </span>
);

export const ErrorText = ({ className, children }: NoteProps) => (
  <p role="alert" className={classNames('wrap-anywhere text-destructive text-xs', className)}>
    {children}
  </p>
);

export const WarningText = ({ className, children }: NoteProps) => (
  <p className={classNames('flex gap-1.5 text-warning text-xs/[17px]', className)}>
    <WarningIcon size={13} className="mt-0.5 flex-none" />
    <span className="min-w-0">{children}</span>
  </p>
);
