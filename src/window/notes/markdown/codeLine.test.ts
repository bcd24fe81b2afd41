import { Editor } from '@tiptap/core';
import { expect, test } from 'vitest';
import { readDocument } from './noteMarkdown.ts';
import { noteExtensions } from './noteSchema.ts';

test.each([
  ['the first', 'cd', 'cd /srv'],
  ['an empty one', '\nmake', ''],
  ['the last', 'make', 'make all'],
  ['none of other words', 'Hello', null],
])('three clicks in code mark its line: %s', (_which, clicked, marked) => {
  const { content } = readDocument('Hello there\n\n```\ncd /srv\n\nmake all\n```');
  const { view } = new Editor({ extensions: noteExtensions(), content });
  const { doc } = view.state;
  const text = doc.textBetween(0, doc.content.size, '\n\n');
  // The first line's own two ends count as much as the two line ends between the blocks
  const place = text.indexOf(clicked) + 1;
  const click = new MouseEvent('mousedown');
  const isMarked = view.someProp('handleTripleClick', (mark) => mark(view, place, click)) === true;
  const { from, to } = view.state.selection;
  expect(isMarked ? view.state.doc.textBetween(from, to) : null).toBe(marked);
});
