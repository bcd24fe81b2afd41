/** A parser's time grows with the square of the first and the cube of the second. Nobody writes so many. */
const MOST_MARKS_IN_BLOCK = 4000;
const DEEPEST_NESTING = 60;

const MARKS = /[*_~`[\]<]/g;
const LIST_MARKER = /^( *)(?:[-*+]|\d+[.)]) /;

function nestingOf(line: string): number {
  const [containers = ''] = /^(?:[ \t]*(?:>|[-*+] |\d+[.)] ))*/.exec(line) ?? [];
  const indent = LIST_MARKER.exec(line)?.[1]?.length ?? 0;
  return (containers.match(/[^\s\d]/g)?.length ?? 0) + indent / 2;
}

/** Markdown that somebody has made, or some program has spoilt, so that it takes minutes to read. */
export const isTooKnotted = (markdown: string): boolean =>
  markdown
    .split(/\n[ \t]*\n/)
    .some(
      (block) =>
        (block.match(MARKS)?.length ?? 0) > MOST_MARKS_IN_BLOCK ||
        block.split('\n').some((line) => nestingOf(line) > DEEPEST_NESTING),
    );
