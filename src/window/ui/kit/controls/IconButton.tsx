import { classNames } from '../classNames.ts';
import { Button, type ButtonProps } from './Button.tsx';

/** A quiet button of one icon. Its label is what the pointer and a screen reader are told. */
export const IconButton = ({ label, className, ...props }: ButtonProps & { label: string }) => (
  <Button
    variant="ghost"
    size="icon"
    aria-label={label}
    title={label}
    className={classNames('kit-icon-button', className)}
    {...props}
  />
);
