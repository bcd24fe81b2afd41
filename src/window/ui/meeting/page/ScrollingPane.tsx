import type { ComponentProps } from 'react';

/** A tab that scrolls as a whole. Its end can be brought clear of what floats over the page. */
export const ScrollingPane = ({ children, ...props }: ComponentProps<'div'>) => (
  <div {...props} className="note-pane kit-scroll kit-focusable">
    <div className="note-column flex min-h-full flex-col pt-5">{children}</div>
  </div>
);
