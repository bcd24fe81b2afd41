import type { WindowChrome, WindowSpec } from './index.ts';

/** Of a window as it opens. */
export const chromeOf = ({ resizable = true, minSize }: WindowSpec): WindowChrome => ({
  resizable,
  minimizable: true,
  maximizable: true,
  closable: true,
  fullscreenable: true,
  minimumSize: minSize ?? null,
});
