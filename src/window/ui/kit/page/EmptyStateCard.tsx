import type { ReactNode } from 'react';
import { classNames } from '../classNames.ts';
import type { Icon } from '../icons/index.ts';
import '../kit.css';
import './emptyStateCard.css';

interface EmptyStateCardProps {
  icon: Icon;
  title?: ReactNode;
  description?: ReactNode;
  /** The buttons that offer the first step. */
  children?: ReactNode;
  className?: string;
}

/** Fills a pane that has nothing to show yet. */
export const EmptyStateCard = ({
  icon: Sign,
  title,
  description,
  children,
  className,
}: EmptyStateCardProps) => (
  <div className={classNames('kit-empty', className)}>
    <span className="kit-empty-icon">
      <Sign size={19} />
    </span>
    {title && <h2>{title}</h2>}
    {description && <p>{description}</p>}
    {children && <div className="kit-empty-actions">{children}</div>}
  </div>
);
