import type { ComponentProps } from 'react';
import './menu.css';

interface OptionRowProps extends ComponentProps<'div'> {
  isActive: boolean;
}

/** One row of a list whose keys go to a text field. */
export const OptionRow = ({ isActive, ...props }: OptionRowProps) => (
  <div
    role="option"
    tabIndex={-1}
    aria-selected={isActive}
    data-highlighted={isActive || undefined}
    className="kit-row group"
    {...props}
  />
);
