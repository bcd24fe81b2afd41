import { classNames } from '../../kit/classNames.ts';
import { Progress } from '../../kit/controls/index.ts';

/** Full and pulsing until the work has a percentage to tell. */
export const WorkProgress = ({
  percent,
  label,
  className,
}: {
  percent: number;
  label: string;
  className: string;
}) => (
  <Progress
    aria-label={label}
    value={percent || 100}
    {...(!percent && { 'aria-valuenow': undefined })}
    className={classNames(!percent && 'opacity-50 motion-safe:animate-pulse', className)}
  />
);
