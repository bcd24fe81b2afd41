import type { ReactNode } from 'react';
import { classNames } from '../classNames.ts';
import '../kit.css';
import './kbdChip.css';

export interface KbdChipProps {
  children: ReactNode;
  variant?: 'raised' | 'ghost';
  size?: 'sm' | 'md';
  className?: string;
}

/** A key or a shortcut. Its parts keep their order in every language. */
export const KbdChip = ({ children, variant = 'raised', size = 'sm', className }: KbdChipProps) => (
  <kbd dir="ltr" data-variant={variant} data-size={size} className={classNames('kit-key', className)}>
    {children}
  </kbd>
);
