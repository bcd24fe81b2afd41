import type { PageScope } from './pageScope.ts';

/** Where a window was taken hold of: by its title, by an edge or a corner as a compass names it, or with two clicks. */
export type Grip = 'title' | 'title-twice' | 'n' | 'ne' | 'e' | 'se' | 's' | 'sw' | 'w' | 'nw';

/** Gives a frameless window what a frame would: a title to move it by, and edges to pull at. */
export function offerFrameGrips(
  page: PageScope,
  title: { zone: string; except: string },
  report: (grip: Grip, at: { x: number; y: number }) => void,
): void {
  page.addEventListener('mousedown', (event) => {
    const target = event.target as { closest?(selector: string): unknown };
    if (event.button !== 0 || !target.closest?.(title.zone) || target.closest(title.except)) return;
    // Who moves the window writes on where he was
    event.preventDefault();
    report(event.detail === 2 ? 'title-twice' : 'title', { x: event.screenX, y: event.screenY });
  });

  const edges = page.document.createElement('div');
  const shadow = edges.attachShadow({ mode: 'closed' });
  for (const grip of ['n', 'e', 's', 'w', 'ne', 'se', 'sw', 'nw'] as const) {
    const inset = [...'swne'].map((opposite) => (grip.includes(opposite) ? 'auto' : '0')).join(' ');
    const thickness = grip.length === 2 ? '12px' : '5px';
    const edge = page.document.createElement('div');
    edge.style.cssText = `position: fixed; z-index: 2147483647; cursor: ${grip}-resize;
      inset: ${inset};
      width: ${/[ew]/.test(grip) ? thickness : 'auto'}; height: ${/[ns]/.test(grip) ? thickness : 'auto'}`;
    edge.addEventListener('pointerdown', (event) => {
      // Neither does a dialog close, nor a field lose the focus
      event.stopPropagation();
      event.preventDefault();
      report(grip, { x: event.screenX, y: event.screenY });
    });
    shadow.append(edge);
  }
  page.addEventListener('DOMContentLoaded', () => page.document.documentElement.append(edges));
}
