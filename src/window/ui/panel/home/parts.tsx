export const CARD = 'rounded-2xl border border-border-subtle bg-surface-1';
export const SMALL_PRINT = 'text-muted-foreground text-xs leading-[18px]';

/** Those that are there, with a dot between them. */
export const dotted = (...facts: Array<string | false>): string => facts.filter(Boolean).join(' · ');
