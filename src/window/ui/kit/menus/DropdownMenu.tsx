/*
 * Dresses the Radix dropdown menu in the kit's classes, icons and reading direction. Radix keeps
 * the open state, the focus and the keys; the wrappers add looks and defaults. The caller's props
 * are spread after the defaults and so win over them, while `className` is taken out first and
 * handed to `classNames` beside the kit's own.
 */
import { DropdownMenu as Kit } from 'radix-ui';
import type { ComponentProps } from 'react';
import { classNames } from '../classNames.ts';
import { CheckIcon, ChevronRightIcon, DotIcon } from '../icons/index.ts';
import { pageDirection } from '../pageDirection.ts';
import '../kit.css';
import './surface.css';
import './menu.css';

export const DropdownMenuTrigger = Kit.Trigger;
export const DropdownMenuSub = Kit.Sub;
export const DropdownMenuRadioGroup = Kit.RadioGroup;

/**
 * The direction is read at each render, not once at load, so a menu drawn after the page has
 * changed its direction gets the new one. A `dir` from the caller goes first.
 */
export const DropdownMenu = (props: ComponentProps<typeof Kit.Root>) => (
  <Kit.Root dir={pageDirection()} {...props} />
);

/**
 * The portal draws the menu outside its parent in the document, so that an ancestor that hides its
 * overflow does not cut it off.
 */
export const DropdownMenuContent = ({ className, ...props }: ComponentProps<typeof Kit.Content>) => (
  <Kit.Portal>
    <Kit.Content sideOffset={4} className={classNames('kit-surface kit-menu', className)} {...props} />
  </Kit.Portal>
);

export const DropdownMenuSubContent = ({ className, ...props }: ComponentProps<typeof Kit.SubContent>) => (
  <Kit.Portal>
    <Kit.SubContent className={classNames('kit-surface kit-menu', className)} {...props} />
  </Kit.Portal>
);

interface Indented {
  /** Lines the text up with that of rows that can carry a mark. */
  inset?: boolean;
}

export const DropdownMenuItem = ({
  className,
  inset,
  ...props
}: ComponentProps<typeof Kit.Item> & Indented) => (
  <Kit.Item className={classNames('kit-row', inset && 'kit-row-inset', className)} {...props} />
);

export const DropdownMenuSubTrigger = ({
  className,
  inset,
  children,
  ...props
}: ComponentProps<typeof Kit.SubTrigger> & Indented) => (
  <Kit.SubTrigger className={classNames('kit-row', inset && 'kit-row-inset', className)} {...props}>
    {children}
    <ChevronRightIcon size={14} className="kit-row-end" />
  </Kit.SubTrigger>
);

/**
 * `ItemIndicator` draws nothing while the row is unchecked. The row has the inset class in both
 * states, so its indent does not depend on the mark.
 */
export const DropdownMenuCheckboxItem = ({
  className,
  children,
  ...props
}: ComponentProps<typeof Kit.CheckboxItem>) => (
  <Kit.CheckboxItem className={classNames('kit-row kit-row-inset', className)} {...props}>
    <Kit.ItemIndicator className="kit-row-mark">
      <CheckIcon size={14} />
    </Kit.ItemIndicator>
    {children}
  </Kit.CheckboxItem>
);

/**
 * Has to stand in a `DropdownMenuRadioGroup`, whose value decides which row carries the dot.
 */
export const DropdownMenuRadioItem = ({
  className,
  children,
  ...props
}: ComponentProps<typeof Kit.RadioItem>) => (
  <Kit.RadioItem className={classNames('kit-row kit-row-inset', className)} {...props}>
    <Kit.ItemIndicator className="kit-row-mark">
      <DotIcon size={8} fill="currentColor" />
    </Kit.ItemIndicator>
    {children}
  </Kit.RadioItem>
);

export const DropdownMenuSeparator = ({ className, ...props }: ComponentProps<typeof Kit.Separator>) => (
  <Kit.Separator className={classNames('kit-rule', className)} {...props} />
);
