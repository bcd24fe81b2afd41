import type { ShellWindow } from '../../../shell/index.ts';

const ENDS = ['document-start', 'page-gone', 'closed'] as const;

/** A page can go while its window stays: it is loaded anew, or it crashes. Answers how to stop listening. */
export function whenPageEnds(window: ShellWindow, listener: () => void): () => void {
  for (const end of ENDS) window.on(end, listener);
  return () => {
    for (const end of ENDS) window.off(end, listener);
  };
}
