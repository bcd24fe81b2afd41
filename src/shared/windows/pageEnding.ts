/** The service sends this event to a page's window before it quits, and takes what the page sends in answer. */
export const PAGE_ENDING = 'orvane:ending';

/** Comes before it where the application starts again by itself: the next page begins where this one is. */
export const PAGE_RETURNING = 'orvane:returning';
