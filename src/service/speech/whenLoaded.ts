import type { ShellWindow } from '../../shell/index.ts';

/** A page that still loads would miss what is sent to it. */
export function whenLoaded(window: ShellWindow | null, send: (window: ShellWindow) => void): void {
  if (!window) return;
  if (window.loading) window.once('loaded', () => send(window));
  else send(window);
}
