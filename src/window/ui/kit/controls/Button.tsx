import { Slot } from 'radix-ui';
import type { ComponentProps } from 'react';
import { classNames } from '../classNames.ts';
import '../kit.css';
import './button.css';

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: 'default' | 'outline' | 'ghost' | 'secondary' | 'destructive';
  size?: 'default' | 'sm' | 'icon';
  /** Makes the one child, such as a link, look and act like the button, in place of a button element. */
  asChild?: boolean;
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
      {...props}
    />
  );
}
