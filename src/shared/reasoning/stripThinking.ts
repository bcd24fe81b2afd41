const TAG = /<\/?think>/gi;
const TAGS = ['<think>', '</think>'];
const LONGEST_UNFINISHED_TAG = '</think'.length;

/** Shows a reply piece by piece without what the model thought aloud. */
export interface ThinkTagFilter {
  /** The visible part of the next piece. */
  (piece: string): string;
  /** What was held back because a tag might have begun with it. The filter starts anew. */
  finish(): string;
}

function unfinishedTagAtEnd(text: string): string {
  const end = text.slice(-LONGEST_UNFINISHED_TAG);
  const candidate = end.slice(Math.max(0, end.lastIndexOf('<')));
  return TAGS.some((tag) => tag.startsWith(candidate.toLowerCase())) ? candidate : '';
}

export function createThinkTagFilter(): ThinkTagFilter {
  let depth = 0;
  let held = '';

  function filter(piece: string): string {
    const text = held + piece;
    let visible = '';
    let from = 0;
    for (const { 0: tag, index } of text.matchAll(TAG)) {
      if (depth === 0) visible += text.slice(from, index);
      depth = tag.startsWith('</') ? Math.max(0, depth - 1) : depth + 1;
      from = index + tag.length;
    }
    held = unfinishedTagAtEnd(text.slice(from));
    return depth === 0 ? visible + text.slice(from, text.length - held.length) : visible;
  }

  filter.finish = () => {
    const rest = depth === 0 ? held : '';
    depth = 0;
    held = '';
    return rest;
  };
  return filter;
}

/** Removes every block of thinking, also a nested one and one that never ends, and trims the rest. */
export function stripThinkingTags(text: string): string {
  const filter = createThinkTagFilter();
  return (filter(text) + filter.finish()).trim();
}

const keepEverything: ThinkTagFilter = Object.assign((piece: string) => piece, { finish: () => '' });

/** Only who turned `disableThinking` off wants to read the thinking. */
export const thinkingFilterFor = ({ disableThinking }: { disableThinking?: boolean }): ThinkTagFilter =>
  disableThinking === false ? keepEverything : createThinkTagFilter();
