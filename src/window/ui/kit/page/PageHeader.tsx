/*
 * Draws the two levels of headings on a page: an `h1` with optional lines around it and actions
 * beside it, and an `h2` for a section with an optional note.
 */
import type { ReactNode } from 'react';
import { classNames } from '../classNames.ts';
import '../kit.css';
import './pageHeader.css';

interface PageHeaderProps {
  eyebrow?: ReactNode;
  title: ReactNode;
  description?: ReactNode;
  actions?: ReactNode;
  className?: string;
}

export const PageHeader = ({ eyebrow, title, description, actions, className }: PageHeaderProps) => (
  <header className={classNames('kit-page-header', className)}>
    <div>
      {eyebrow && <p className="kit-eyebrow">{eyebrow}</p>}
      <h1>{title}</h1>
      {description && <p className="kit-page-description">{description}</p>}
    </div>
    {actions && <div className="kit-page-actions">{actions}</div>}
  </header>
);

interface SectionHeadingProps {
  children: ReactNode;
  /** A short note at the end of the line, such as a count. */
  meta?: ReactNode;
  /**
   * `caps` gives the heading the same small style as the line above a page title, while `label`
   * leaves the `h2` without a class.
   */
  variant?: 'caps' | 'label';
  className?: string;
}

export const SectionHeading = ({ children, meta, variant = 'caps', className }: SectionHeadingProps) => (
  <div className={classNames('kit-section-heading', className)}>
    <h2 className={variant === 'caps' ? 'kit-eyebrow' : undefined}>{children}</h2>
    {meta && <span>{meta}</span>}
  </div>
);
