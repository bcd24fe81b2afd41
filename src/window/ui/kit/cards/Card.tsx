import type { ReactNode } from 'react';
import { classNames } from '../classNames.ts';
import '../kit.css';
import './card.css';

interface CardProps {
  tone?: 'danger';
  /** With a rule between all that stands in it, and not only between rows and blocks. */
  divided?: boolean;
  className?: string;
  children?: ReactNode;
}

export const Card = ({ tone, divided, className, children }: CardProps) => (
  <div data-tone={tone} className={classNames('kit-card', divided && 'kit-card-divided', className)}>
    {children}
  </div>
);

/** What is no row, with the room around it that a row has. */
export const CardBlock = ({ className, children }: Pick<CardProps, 'className' | 'children'>) => (
  <div className={classNames('kit-card-block px-4 py-3.5', className)}>{children}</div>
);
