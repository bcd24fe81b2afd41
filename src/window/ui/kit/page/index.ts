export { Callout } from './Callout.tsx';
export { CopyableCommand } from './CopyableCommand.tsx';
export { EmptyStateCard } from './EmptyStateCard.tsx';
export { KbdChip, type KbdChipProps } from './KbdChip.tsx';
export { LiveDot } from './LiveDot.tsx';
export { PageHeader, SectionHeading } from './PageHeader.tsx';
export { PAGE_COLUMN, PAGE_PADDING } from './pageWidth.ts';
export { Spinner } from './Spinner.tsx';
