import { classNames } from '../classNames.ts';
import './liveDot.css';

/** Says that something is at work, or ready for it. */
export const LiveDot = ({ live = true, className }: { live?: boolean; className?: string }) => (
  <span aria-hidden="true" data-live={live || undefined} className={classNames('kit-live-dot', className)} />
);
