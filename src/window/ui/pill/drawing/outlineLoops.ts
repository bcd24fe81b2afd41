/**
 * Joins loose line segments into point loops at ends that round to the same grid point, then
 * rounds a loop by cutting its corners. A finished loop doesn't repeat its first point at the end,
 * since smoothing wraps from the last point to the first by itself.
 */
export type Point = readonly [x: number, y: number];
export type Segment = readonly [from: Point, to: Point];

/** Joins segments whose ends meet into closed loops. Ends closer than half a cell are the same point. */
export function chainOutlineSegments(segments: readonly Segment[], cell: number): Point[][] {
  const unit = cell / 2;
  const keyOf = ([x, y]: Point) => `${Math.round(x / unit)},${Math.round(y / unit)}`;
  const meetings = new Map<string, Array<{ segment: Segment; end: 0 | 1 }>>();
  for (const segment of segments) {
    for (const end of [0, 1] as const) {
      const key = keyOf(segment[end]);
      const met = meetings.get(key);
      if (met) met.push({ segment, end });
      else meetings.set(key, [{ segment, end }]);
    }
  }

  const unused = new Set(segments);
  const loops: Point[][] = [];
  for (const first of segments) {
    const loop: Point[] = [];
    let next: { segment: Segment; end: 0 | 1 } | undefined = { segment: first, end: 0 };
    // The delete is claim and test in one: it returns false for a segment already used, so each
    // segment is walked once and the walk ends.
    while (next && unused.delete(next.segment)) {
      loop.push(next.segment[next.end]);
      const farEnd: Point = next.segment[next.end === 0 ? 1 : 0];
      next = meetings.get(keyOf(farEnd))?.find(({ segment }) => unused.has(segment));
    }
    if (loop.length >= 3) loops.push(loop);
  }
  return loops;
}

const between = (from: Point, to: Point, share: number): Point => [
  from[0] * (1 - share) + to[0] * share,
  from[1] * (1 - share) + to[1] * share,
];

/** Cuts every corner, as often as asked. */
export function smoothLoop(loop: readonly Point[], passes: number): readonly Point[] {
  if (passes === 0) return loop;
  // Each edge gives two points, so a pass doubles the count: (0,0) to (4,0) becomes (1,0) and
  // (3,0), and 4 points are 16 after two passes.
  const cut = loop.flatMap((point, index) => {
    const successor = loop[(index + 1) % loop.length] as Point;
    return [between(point, successor, 0.25), between(point, successor, 0.75)];
  });
  return smoothLoop(cut, passes - 1);
}
