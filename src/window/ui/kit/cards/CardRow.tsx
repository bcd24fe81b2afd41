import type { ReactNode } from 'react';
import { classNames } from '../classNames.ts';
import '../kit.css';
import './card.css';

export interface CardRowProps {
  /** The settings' search and links lead to it. */
  id?: string;
  title: ReactNode;
  description?: ReactNode;
  /** Stands before the texts: a tile, mostly. */
  lead?: ReactNode;
  /** Only dims the row: its controls are disabled by whoever draws them. */
  disabled?: boolean;
  /** A sub-option of the row above. */
  nested?: boolean;
  className?: string;
  /** The controls at its end. */
  children?: ReactNode;
}

export const CardRow = ({
  id,
  title,
  description,
  lead,
  disabled,
  nested,
  className,
  children,
}: CardRowProps) => (
  <div
    id={id}
    data-settings-anchor={id}
    data-nested={nested || undefined}
    aria-disabled={disabled || undefined}
    className={classNames('kit-card-row', className)}
  >
    {lead}
    <div className="kit-card-row-text">
      <div className="kit-card-row-title">{title}</div>
      {description && <div className="kit-note mt-px">{description}</div>}
    </div>
    {children && <div className="kit-card-row-controls">{children}</div>}
  </div>
);
