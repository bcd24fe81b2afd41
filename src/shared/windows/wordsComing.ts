/**
 * The service sends this event before dictated words are pasted into one of our own windows: to the field that has the focus,
 * else to the page. Its detail are the words.
 */
export const WORDS_COMING = 'orvane:words-coming';
