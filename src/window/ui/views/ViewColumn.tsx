import type { ComponentProps } from 'react';
import { PAGE_COLUMN, PAGE_PADDING } from '../kit/page/index.ts';

/** The column of a page that scrolls as a whole. */
export const ViewColumn = ({ children, ...page }: ComponentProps<'div'>) => (
  <div {...page} className="kit-scroll @container h-full [scrollbar-gutter:stable]">
    <div className={`${PAGE_COLUMN} ${PAGE_PADDING} flex flex-col gap-6 text-[13px]/[19px]`}>{children}</div>
  </div>
);
