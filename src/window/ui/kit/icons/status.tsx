/*
 * Builds icons for states and results through createIcon. The ring, the tick, the cross and the
 * exclamation mark are shared pieces, so a change to one shows in the icons that use it.
 */
import { createIcon, SECOND, SOLID } from './createIcon.tsx';

const RING = <circle cx="12" cy="12" r="9" />;
const TICK = <path d="M8 12.5l2.7 2.7L16 9.5" />;
const CROSS = <path d="M9 9l6 6M15 9l-6 6" />;
/**
 * Draws a stem from top to bottom and a dot 3.7 below its end: a bottom of 12.5 puts the dot at y
 * 16.2. The caller must leave room for it inside the outline.
 */
const exclamation = (top: number, bottom: number) => (
  <>
    <path d={`M12 ${top}V${bottom}`} />
    <circle cx="12" cy={bottom + 3.7} r="1.25" {...SOLID} />
  </>
);

/**
 * Of the second tick only the end of the short stroke is drawn, as the first one stands before the
 * rest.
 */
export const AllDoneIcon = createIcon(
  'all-done',
  <>
    <path d="M2 12.5L6.5 17l8-10" />
    <path d="M12.5 16l1 1 8-10" {...SECOND} />
  </>,
);
export const ErrorIcon = createIcon(
  'error',
  <>
    {RING}
    {exclamation(7.5, 12.5)}
  </>,
);
/**
 * The exclamation mark turned over, with the same 3.7 between dot and stem: 7.8 and 11.5.
 */
export const InfoIcon = createIcon(
  'info',
  <>
    {RING}
    <path d="M12 11.5v5" />
    <circle cx="12" cy="7.8" r="1.25" {...SOLID} />
  </>,
);
export const QueuedIcon = createIcon(
  'queued',
  <>
    {RING}
    <path d="M12 7v5l3.5 2" {...SECOND} />
  </>,
);
export const SparklesIcon = createIcon(
  'sparkles',
  <>
    <path d="M8.5 3.5q.8 4.2 5 5-4.2.8-5 5-.8-4.2-5-5 4.2-.8 5-5zM16 11q.8 4.2 5 5-4.2.8-5 5-.8-4.2-5-5 4.2-.8 5-5z" />
    <path
      d="M18 2.5q.6 2.4 3 3-2.4.6-3 3-.6-2.4-3-3 2.4-.6 3-3zM6 15.5q.6 2.4 3 3-2.4.6-3 3-.6-2.4-3-3 2.4-.6 3-3z"
      {...SOLID}
    />
  </>,
);
export const StatusFailedIcon = createIcon(
  'status-failed',
  <>
    {RING}
    {CROSS}
  </>,
);
export const StatusOkIcon = createIcon(
  'status-ok',
  <>
    {RING}
    {TICK}
  </>,
);
export const WarningIcon = createIcon(
  'warning',
  <>
    <path d="M10.2 4.4L2.8 17a2 2 0 0 0 1.7 3h15a2 2 0 0 0 1.7-3L13.8 4.4a2.1 2.1 0 0 0-3.6 0z" />
    {exclamation(9, 13)}
  </>,
);
