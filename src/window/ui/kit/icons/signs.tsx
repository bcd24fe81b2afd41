/*
 * Builds small icons such as arrows, chevrons and dots through createIcon. Most are plain
 * outlines; the dot and the square also pass fillable, which lets a caller's fill reach the shape.
 */
import { BLUNT, createIcon, SECOND, SOLID } from './createIcon.tsx';

// The small signs that every window draws, the pill too.

export const ArrowLeftIcon = createIcon(
  'arrow-left',
  <>
    <path d="M10 6l-6 6 6 6" />
    <path d="M4 12h16" {...SECOND} />
  </>,
);
export const ArrowRightIcon = createIcon(
  'arrow-right',
  <>
    <path d="M14 6l6 6-6 6" />
    <path d="M4 12h16" {...SECOND} />
  </>,
);
export const ChevronDownIcon = createIcon('chevron-down', <path d="M6 9l6 6 6-6" />);
export const ChevronRightIcon = createIcon('chevron-right', <path d="M9 6l6 6-6 6" />);
export const ChevronUpIcon = createIcon('chevron-up', <path d="M6 15l6-6 6 6" />);

export const CheckIcon = createIcon('check', <path d="M5 12.5l4.5 4.5L19 7" />);
export const CloseIcon = createIcon('close', <path d="M6 6l12 12M18 6L6 18" />);
export const MinusIcon = createIcon('minus', <path d="M5 12h14" />);
export const PlusIcon = createIcon('plus', <path d="M12 5v14M5 12h14" />);
/**
 * Fillable only opens the way: until the caller gives a fill, this is a ring like any other
 * outline.
 */
export const DotIcon = createIcon('dot', <circle cx="12" cy="12" r="6" />, { fillable: true });
export const SquareIcon = createIcon('square', <rect x="5" y="5" width="14" height="14" rx="2" />, {
  fillable: true,
});
/**
 * The dots stand at x 5, 12 and 19. The outer two share a path, so that the middle one alone has
 * the second colour.
 */
export const MoreIcon = createIcon(
  'more',
  <>
    <path d="M3 12a2 2 0 1 1 4 0 2 2 0 0 1-4 0M17 12a2 2 0 1 1 4 0 2 2 0 0 1-4 0" {...SOLID} />
    <circle cx="12" cy="12" r="2" {...SOLID} {...SECOND} />
  </>,
);

/**
 * The sheet behind is left open where the front one covers it: its line starts at 15,9 and ends at
 * 9,15, both on the front sheet's edges.
 */
export const CopyIcon = createIcon(
  'copy',
  <>
    <rect x="9" y="9" width="12" height="12" rx="2.5" />
    <path d="M15 9V5.5A2.5 2.5 0 0 0 12.5 3h-7A2.5 2.5 0 0 0 3 5.5v7A2.5 2.5 0 0 0 5.5 15H9" {...SECOND} />
  </>,
);
export const RetryIcon = createIcon('retry', <path d="M4 4.5v5h5M4.4 9.5A8 8 0 1 1 4.1 13" />);
/**
 * A faint full ring with a quarter of it, from 21,12 to 12,3, drawn over it at full strength. Both
 * are centred on 12,12, so turning the icon about its middle keeps the ring in place.
 */
export const SpinnerIcon = createIcon(
  'spinner',
  <>
    <circle cx="12" cy="12" r="9" opacity="0.4" />
    <path d="M21 12a9 9 0 0 0-9-9" {...BLUNT} />
  </>,
);
export const TranscriptIcon = createIcon(
  'transcript',
  <>
    <path d="M5.5 4h13A2.5 2.5 0 0 1 21 6.5v8a2.5 2.5 0 0 1-2.5 2.5H12l-4.5 4v-4h-2A2.5 2.5 0 0 1 3 14.5v-8A2.5 2.5 0 0 1 5.5 4z" />
    <path d="M7.5 8.5h9M7.5 12.5h5" {...SECOND} />
  </>,
);
