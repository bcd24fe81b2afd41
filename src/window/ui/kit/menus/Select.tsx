/*
 * Dresses the Radix select in the kit's field and list styles. Radix holds the value and the open
 * state, and the parts find each other through its context, so they have to stand inside `Select`.
 * The caller's props come after the defaults and win.
 */
import { Select as Kit } from 'radix-ui';
import type { ComponentProps } from 'react';
import { classNames } from '../classNames.ts';
import { CheckIcon, ChevronDownIcon } from '../icons/index.ts';
import { pageDirection } from '../pageDirection.ts';
import '../kit.css';
import '../controls/textField.css';
import './surface.css';
import './menu.css';
import './select.css';

export const SelectValue = Kit.Value;

export const Select = (props: ComponentProps<typeof Kit.Root>) => (
  <Kit.Root dir={pageDirection()} {...props} />
);

export const SelectTrigger = ({ className, children, ...props }: ComponentProps<typeof Kit.Trigger>) => (
  <Kit.Trigger className={classNames('kit-field kit-select', className)} {...props}>
    {children}
    <ChevronDownIcon size={14} />
  </Kit.Trigger>
);

/**
 * Radix heeds `sideOffset` only with the `popper` position; in its default one the list lies over
 * the trigger instead.
 */
export const SelectContent = ({ className, children, ...props }: ComponentProps<typeof Kit.Content>) => (
  <Kit.Portal>
    <Kit.Content
      position="popper"
      sideOffset={4}
      className={classNames('kit-surface kit-select-list', className)}
      {...props}
    >
      <Kit.Viewport>{children}</Kit.Viewport>
    </Kit.Content>
  </Kit.Portal>
);

/**
 * What stands in `ItemText` is also what `SelectValue` shows in the closed field, so the check
 * mark stays outside it.
 */
export const SelectItem = ({ className, children, ...props }: ComponentProps<typeof Kit.Item>) => (
  <Kit.Item className={classNames('kit-row', className)} {...props}>
    <Kit.ItemText>{children}</Kit.ItemText>
    <Kit.ItemIndicator className="kit-row-end">
      <CheckIcon size={14} />
    </Kit.ItemIndicator>
  </Kit.Item>
);

export const SelectSeparator = ({ className, ...props }: ComponentProps<typeof Kit.Separator>) => (
  <Kit.Separator className={classNames('kit-rule', className)} {...props} />
);
