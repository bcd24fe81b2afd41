/*
 * Gives the Radix popover the kit's surface in a portal, lined up with the start of its trigger
 * unless the caller's props say otherwise.
 */
import { Popover as Kit } from 'radix-ui';
import type { ComponentProps } from 'react';
import { classNames } from '../classNames.ts';
import '../kit.css';
import './surface.css';
import './popover.css';

export const Popover = Kit.Root;
export const PopoverTrigger = Kit.Trigger;

export const PopoverContent = ({ className, ...props }: ComponentProps<typeof Kit.Content>) => (
  <Kit.Portal>
    <Kit.Content
      align="start"
      sideOffset={6}
      className={classNames('kit-surface kit-popover', className)}
      {...props}
    />
  </Kit.Portal>
);
