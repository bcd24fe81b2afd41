/*
 * Draws the spinner icon in endless rotation, and keeps it from shrinking in a flex row.
 */
import { classNames } from '../classNames.ts';
import { SpinnerIcon } from '../icons/index.ts';

export const Spinner = ({ size = 13, className }: { size?: number; className?: string }) => (
  <SpinnerIcon size={size} className={classNames('flex-none animate-spin', className)} />
);
