import type { ComponentProps } from 'react';
import { classNames } from '../../kit/classNames.ts';

export const CARD = 'rounded-2xl border border-border-subtle bg-surface-1';
export const SMALL_PRINT = 'text-muted-foreground text-xs leading-[18px]';

export const TextLink = ({ className, ...props }: ComponentProps<'button'>) => (
  <button
    type="button"
    className={classNames(
      'kit-focusable rounded-sm text-foreground text-xs underline decoration-border-hover underline-offset-3 hover:decoration-current',
      className,
    )}
    {...props}
  />
);

/** Those that are there, with a dot between them. */
export const dotted = (...facts: Array<string | false>): string => facts.filter(Boolean).join(' · ');
