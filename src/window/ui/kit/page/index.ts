export { Callout } from './Callout.tsx';
export { CopyableCommand } from './CopyableCommand.tsx';
export { PageHeader, SectionHeading } from './PageHeader.tsx';
export { PAGE_COLUMN, PAGE_PADDING } from './pageWidth.ts';
