/** A parser's time grows with the square of the first and the cube of the third. Nobody writes so many. */
const MOST_LOOSE_MARKS_IN_BLOCK = 4000;
const MOST_MARKS_IN_BLOCK = 16_000;
const DEEPEST_NESTING = 60;

const MARKS = /[*_~`[\]<]/g;
/** Such as the names in a transcript. They cost little, however many there are. */
const BOLD_WORDS = /\*\*[^*_~`[\]<\n]+\*\*/g;
const LIST_MARKER = /^( *)(?:[-*+]|\d+[.)]) /;

function nestingOf(line: string): number {
  const [containers = ''] = /^(?:[ \t]*(?:>|[-*+] |\d+[.)] ))*/.exec(line) ?? [];
  const indent = LIST_MARKER.exec(line)?.[1]?.length ?? 0;
  return (containers.match(/[^\s\d]/g)?.length ?? 0) + indent / 2;
}

const marksIn = (text: string): number => text.match(MARKS)?.length ?? 0;

/** Markdown that somebody has made, or some program has spoilt, so that it takes minutes to read. */
export const isTooKnotted = (markdown: string): boolean =>
  markdown
    .split(/\n[ \t]*\n/)
    .some(
      (block) =>
        marksIn(block) > MOST_MARKS_IN_BLOCK ||
        marksIn(block.replace(BOLD_WORDS, '')) > MOST_LOOSE_MARKS_IN_BLOCK ||
        block.split('\n').some((line) => nestingOf(line) > DEEPEST_NESTING),
    );
