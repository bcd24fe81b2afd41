/*
 * Shows a share of 100 as a bar, with the same value rounded for screen readers.
 */
import type { ComponentProps } from 'react';
import { classNames } from '../classNames.ts';
import '../kit.css';
import './progress.css';

interface ProgressProps extends ComponentProps<'div'> {
  /** From 0 to 100. */
  value: number;
}

export function Progress({ value, className, ...props }: ProgressProps) {
  // `|| 0` must come first, since `Math.max` would pass NaN on. 180 becomes 100, and -5 becomes 0.
  const reached = Math.min(100, Math.max(0, value || 0));
  return (
    <div
      role="progressbar"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(reached)}
      className={classNames('kit-progress', className)}
      {...props}
    >
      <div style={{ width: `${reached}%` }} />
    </div>
  );
}
