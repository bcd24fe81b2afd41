import { Editor } from '@tiptap/core';
import { expect, it } from 'vitest';
import { ASK_MARKED, type MarkedWords, REWRITE_MARKED } from '../../../shared/windows/markedWords.ts';
import { readDocument, writeBlocks } from './noteMarkdown.ts';
import { noteExtensions } from './noteSchema.ts';

/** What stands between "‹" and "›" is marked. */
function mark(markdown: string) {
  const { content } = readDocument(markdown);
  const editor = new Editor({ extensions: noteExtensions(), content });
  const take = (sign: string) => {
    let at = 0;
    editor.state.doc.descendants(({ text }, place) => {
      if (text?.includes(sign)) at = place + text.indexOf(sign);
    });
    editor.view.dispatch(editor.state.tr.delete(at, at + 1).setMeta('addToHistory', false));
    return at;
  };
  const [from, to] = [take('‹'), take('›')];
  editor.commands.setTextSelection({ from, to });
  const ask = () => {
    const detail: { marked?: MarkedWords | null } = {};
    editor.view.dom.dispatchEvent(new CustomEvent(ASK_MARKED, { detail }));
    return detail.marked ?? null;
  };
  const rewrite = (marked: string, answer: string) =>
    !editor.view.dom.dispatchEvent(
      new CustomEvent(REWRITE_MARKED, { cancelable: true, detail: { marked, markdown: answer } }),
    );
  return { editor, ask, rewrite, text: () => writeBlocks(editor.state.doc.content) };
}

const ANA = '[@Ana Silva](mention:ana%40example.org)';

it.each([
  ['half a line', 'We ‹**must** go› now.', '**must** go'],
  [
    'a mention and a link',
    `‹Ask ${ANA} for [it](https://e.org).› Now.`,
    'Ask @Ana Silva for [it](https://e.org).',
  ],
  ['two of one name', '‹[@Bo](mention:bo%40a.example) or [@Bo](mention:bo%40b.example)›', '@Bo or @Bo'],
  ['a heading', '## ‹The *big* plan›\n\nText', 'The *big* plan'],
  ['a date', '‹5\\. March›, at ten', '5\\. March'],
  [
    'several lines',
    'Not ‹this:\n\n## Head\n\n- one\n- [ ] two\n\nand› that',
    'this:\n\n## Head\n\n- one\n\n- [ ] two\n\nand',
  ],
  ['items', '- one\n- ‹**two**\n  - three\n- four› five', '- **two**\n  - three\n- four'],
  ['with the line end', '- ‹one\n- two \n\n›Text', '- one\n- two'],
  [
    'items from within another on',
    '- a\n  - x\n  - see ‹b\n  - c\n- d\n\n- [ ] e›',
    '-\n  - b\n  - c\n- d\n\n- [ ] e',
  ],
  ['a task beneath another', '- [x] a\n  - [ ] ‹b\n\nThen› c', '- [x]\n  - [ ] b\n\nThen'],
  [
    'a table',
    '‹Prices:\n\n| a | b |\n| - | - |\n| 1 | 2 |\n\nEnd›',
    'Prices:\n\n| a | b |\n| - | - |\n| 1 | 2 |\n\nEnd',
  ],
])('tells %s as it is kept, and an answer that changes nothing changes nothing', (_, markdown, told) => {
  const { ask, rewrite, text } = mark(markdown);
  const before = text();
  expect(ask()?.markdown).toBe(told);
  expect(rewrite(told, told)).toBe(true);
  expect(text()).toBe(before);
});

it.each([
  ['a list out of a line', '‹apples and plums ›\n\nEnd', '- apples\n- plums', '- apples\n- plums\n\nEnd'],
  ['a sentence out of a list', '- ‹apples\n- plums›', 'Apples and plums.', 'Apples and plums.'],
  ['an item as deep as it was', '- a\n  - see ‹b\n- c›', '- B\n- C', '- a\n  - see B\n- C'],
  ['other items', '- a\n- ‹apples\n- plums› b', '- pears', '- a\n- pears b'],
  ['half of two lines', 'One ‹two.\n\nThree› four.', 'and **three**', 'One and **three** four.'],
  ['the words of a heading', '## ‹The plan›\n\nText', 'A *new* plan', '## A *new* plan\n\nText'],
  ['a date without its backslash', '‹5\\. March›, at ten', '5. April', '5\\. April, at ten'],
  [
    'a list out of numbered lines',
    '‹Two things:\\\n1\\. keys\\\n2\\. money›',
    'Two things:\n\n1. keys\n2. money',
    'Two things:\n\n1. keys\n2. money',
  ],
  ['names', `‹Ask ${ANA}›`, '@Anatol, **@Ana Silva**', `@Anatol, **${ANA}**`],
  ['a broken mention', `‹Ask ${ANA}›`, 'Ask [@Bo](mention:bo) and Ana', 'Ask @Bo and Ana'],
])('takes %s, which one step back undoes', (_, markdown, answer, expected) => {
  const { editor, ask, rewrite, text } = mark(markdown);
  const before = text();
  expect(rewrite(ask()?.markdown ?? '', answer)).toBe(true);
  expect(text()).toBe(expected);
  editor.commands.undo();
  expect(text()).toBe(before);
});

it.each(['```\nrm ‹old› new\n```', 'Prices\n\n| a | ‹b |\n| - | - |\n\nEnd›'])(
  'leaves %j to the clipboard, as it is no Markdown by itself',
  (markdown) => {
    const { ask, rewrite } = mark(markdown);
    expect([ask(), rewrite('old', 'x')]).toEqual([null, false]);
  },
);

it('writes nothing where something else is marked by now', () => {
  const { editor, ask, rewrite, text } = mark('‹one› two');
  const marked = ask()?.markdown ?? '';
  editor.commands.setTextSelection({ from: 5, to: 8 });
  expect([rewrite(marked, 'three'), text()]).toEqual([false, 'one two']);
});
