import { intersection } from '../geometry.ts';
import type { Rect, Size } from '../index.ts';

/**
 * Room that a panel keeps for itself (`_NET_WM_STRUT_PARTIAL`): how far it reaches in from the left, right, top and
 * bottom edge of the whole screen, then from where to where it runs along each of them.
 */
export type Strut = readonly number[];

/** Each display less the panels on it. The desktop's own work area is one rectangle for all displays together. */
export function workAreas(displays: readonly Rect[], screen: Size, struts: readonly Strut[]): Rect[] {
  return displays.map((display) =>
    struts
      .flatMap((strut) => roomBeside(strut, screen))
      .filter(({ run, edge }) => meets(run, display) && isInside(edge, display))
      .reduce((area, { room }) => intersection(area, room), display),
  );
}

/**
 * The panels of some desktops are no X11 windows, so only the desktop's own work area (`_NET_WORKAREA`) tells of them. It
 * does not say on which display they are, and so they count for all that reach the same edge of the screen.
 */
export function unseenPanels(workArea: readonly number[], screen: Size, struts: readonly Strut[]): Strut[] {
  const [x = 0, y = 0, width = 0, height = 0] = workArea;
  // Some window managers name none, or one that makes no sense
  if (width * 2 < screen.width || height * 2 < screen.height) return [];
  const kept = [x, screen.width - x - width, y, screen.height - y - height];
  const edges = kept.map((room, edge) =>
    room > Math.max(0, ...struts.map((strut) => strut[edge] ?? 0)) ? room : 0,
  );
  const [wholeHeight, wholeWidth] = [
    [0, screen.height],
    [0, screen.width],
  ] as const;
  const isThere = edges.some((room) => room > 0);
  return isThere ? [[...edges, ...wholeHeight, ...wholeHeight, ...wholeWidth, ...wholeWidth]] : [];
}

interface PanelEdge {
  /** A line through the screen: where the panel ends. */
  edge: { x: number } | { y: number };
  run: { x: [number, number] } | { y: [number, number] };
  room: Rect;
}

function roomBeside(strut: Strut, { width, height }: Size): PanelEdge[] {
  const [left = 0, right = 0, top = 0, bottom = 0, ...runs] = strut;
  const run = (index: number): [number, number] => [runs[index * 2] ?? 0, runs[index * 2 + 1] ?? 0];
  return [
    { edge: { x: left }, run: { y: run(0) }, room: { x: left, y: 0, width: width - left, height } },
    { edge: { x: width - right }, run: { y: run(1) }, room: { x: 0, y: 0, width: width - right, height } },
    { edge: { y: top }, run: { x: run(2) }, room: { x: 0, y: top, width, height: height - top } },
    {
      edge: { y: height - bottom },
      run: { x: run(3) },
      room: { x: 0, y: 0, width, height: height - bottom },
    },
  ];
}

function meets(run: PanelEdge['run'], { x, y, width, height }: Rect): boolean {
  return 'x' in run ? run.x[0] < x + width && run.x[1] >= x : run.y[0] < y + height && run.y[1] >= y;
}

/** A panel at the inner edge of one display passes right through the display beside it, which loses nothing. */
function isInside(edge: PanelEdge['edge'], { x, y, width, height }: Rect): boolean {
  return 'x' in edge ? edge.x > x && edge.x < x + width : edge.y > y && edge.y < y + height;
}
