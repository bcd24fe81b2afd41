import { classNames } from '../kit/classNames.ts';
import { Button, type ButtonProps } from '../kit/controls/index.ts';
import './labels.css';

/** A button that narrows a list, and stands out while it does. */
export const LabelFilterChip = ({ active, className, ...props }: ButtonProps & { active: boolean }) => (
  <Button
    size="sm"
    variant="outline"
    data-active={active || undefined}
    className={classNames('label-filter', className)}
    {...props}
  />
);
