// What every reader of Markdown has beyond the usual rules, so that a note looks the same wherever it shows.
import { cjkFriendlyExtension } from 'micromark-extension-cjk-friendly';
import { gfmStrikethroughCjkFriendly } from 'micromark-extension-cjk-friendly-gfm-strikethrough';

/** "3~5 days for 10~20 euros" crosses nothing out. */
export const CROSSED_OUT = { singleTilde: false };

/** In Chinese, Japanese and Korean no blank parts bold words from the next. */
export const UNSPACED_MARKS = [cjkFriendlyExtension(), gfmStrikethroughCjkFriendly(CROSSED_OUT)];
