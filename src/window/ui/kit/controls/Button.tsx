import { Slot } from 'radix-ui';
import type { ComponentProps, MouseEvent } from 'react';
import { classNames } from '../classNames.ts';
import '../kit.css';
import './button.css';

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: 'default' | 'outline' | 'ghost' | 'secondary' | 'destructive';
  size?: 'default' | 'sm' | 'icon';
  /** Makes the one child, such as a link, look and act like the button, in place of a button element. */
  asChild?: boolean;
}

/** What the first click of a double click has opened has the focus by now, and the next keys. */
function leaveFocus(press: MouseEvent): void {
  if (press.detail > 1) press.preventDefault();
}

export function Button({
  variant = 'default',
  size = 'default',
  asChild = false,
  className,
  ...props
}: ButtonProps) {
  const Element = asChild ? Slot.Root : 'button';
  return (
    <Element
      data-slot="button"
      data-variant={variant}
      data-size={size}
      className={classNames('kit-button', className)}
      onMouseDown={leaveFocus}
      {...props}
    />
  );
}
