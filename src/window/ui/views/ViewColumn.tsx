import type { ReactNode } from 'react';
import { PAGE_COLUMN, PAGE_PADDING } from '../kit/page/index.ts';

/** The column of a page that scrolls as a whole. */
export const ViewColumn = ({ children }: { children: ReactNode }) => (
  <div className="kit-scroll @container h-full [scrollbar-gutter:stable]">
    <div className={`${PAGE_COLUMN} ${PAGE_PADDING} flex flex-col gap-6 text-[13px]/[19px]`}>{children}</div>
  </div>
);
