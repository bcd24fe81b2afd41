/*
 * Draws a notice from optional parts, and leaves out the markup of those that are not given. It
 * keeps no state: the close button just calls `onDismiss`, and the callout stays until its owner
 * stops drawing it.
 */
import type { ReactNode } from 'react';
import { classNames } from '../classNames.ts';
import { IconButton } from '../controls/index.ts';
import { CloseIcon, type Icon } from '../icons/index.ts';
import '../kit.css';
import './callout.css';

interface CalloutProps {
  icon?: Icon;
  title?: ReactNode;
  children?: ReactNode;
  actions?: ReactNode;
  onDismiss?(): void;
  /**
   * The label of the close button. Give it together with `onDismiss`, since without that no button
   * is drawn and the label goes unused.
   */
  dismissLabel?: string;
  /** Only `warning` looks different. */
  tone?: string;
  className?: string;
}

/** Tells the user something beside what the page is about. */
export function Callout({
  icon: CalloutIcon,
  title,
  children,
  actions,
  onDismiss,
  dismissLabel = '',
  tone = 'default',
  className,
}: CalloutProps) {
  return (
    <div className={classNames('kit-callout', className)} data-tone={tone}>
      {CalloutIcon && <CalloutIcon size={17} />}
      <div className="kit-callout-text">
        {title && <p className="kit-callout-title">{title}</p>}
        {children && <div className="kit-callout-body">{children}</div>}
        {actions && <div className="kit-callout-actions">{actions}</div>}
      </div>
      {onDismiss && (
        <IconButton label={dismissLabel} className="-m-1 -me-1.5 size-6 rounded-[7px]" onClick={onDismiss}>
          <CloseIcon size={14} />
        </IconButton>
      )}
    </div>
  );
}
