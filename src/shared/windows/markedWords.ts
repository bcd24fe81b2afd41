/** What is marked in a note that is open in one of our own windows. */
export interface MarkedWords {
  text: string;
  /** The same as the note keeps it, with names in place of its mentions. */
  markdown: string;
}

/** The service sends this event to the field that has the focus. A note sets `marked` in its detail. */
export const ASK_MARKED = 'orvane:ask-marked';

/** The same with `marked` and `markdown` as its detail: a note in which that is marked still writes the other in its place, and prevents the default. */
export const REWRITE_MARKED = 'orvane:rewrite-marked';
