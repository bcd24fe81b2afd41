/** The service sends this event to a page's window before it quits, and takes what the page sends in answer. */
export const PAGE_ENDING = 'orvane:ending';
