/** The service sends this event to the page in front when words were spoken, and none of its fields has the focus. */
export const WORDS_COMING = 'orvane:words-coming';
