import { Editor } from '@tiptap/core';
import { expect, test } from 'vitest';
import { readDocument, writeBlocks } from './noteMarkdown.ts';
import { noteExtensions } from './noteSchema.ts';
import { writeTyped } from './writeTyped.ts';

/** With the caret at its end. */
function open(markdown = ''): Editor {
  const { content } = readDocument(markdown);
  const editor = new Editor({ extensions: noteExtensions(), content, enablePasteRules: false });
  editor.commands.setTextSelection(editor.state.doc.content.size - 1);
  return editor;
}

function typed(text: string, before = ''): string {
  const editor = open(before);
  writeTyped(editor.view, [text]);
  editor.state.doc.check();
  return writeBlocks(editor.state.doc.content);
}

test.each([
  'README.md:12 and run.sh say so.Really, ask __init__ and __main__.py ',
  'It is 3 * 4 * 5 and 2 ** 3 ** 4, ~~ 5 ~~ and _ _ _ of them',
  '3. Oktober: Einheit',
  '2026. was a good year',
  '--- or --- that',
  'a | b|',
])('what only looks like Markdown stands as it was typed: %s', (text) => {
  const editor = open();
  writeTyped(editor.view, [text]);
  expect(editor.getText()).toBe(text);
  expect(editor.getHTML()).not.toMatch(/<(a|em|strong|s|ol|hr)\b/);
});

test.each([
  ['*it* is **bold**, _so_ ~~gone~~', '*it* is **bold**, *so* ~~gone~~'],
  [
    'See [the guide](https://a.example/b) and https://a.example now',
    'See [the guide](https://a.example/b) and <https://a.example> now',
  ],
  ['- a\n- b\n+ c', '- a\n- b\n- c'],
  ['1. a\n2. b\n3. Oktober', '1. a\n2. b\n3. Oktober'],
  ['1. a\n\nwords\n2. b', '1. a\n\nwords\n\n2. b'],
  ['- [ ] a\n- [x] b\n[ ] c', '- [ ] a\n- [x] b\n- [ ] c'],
  ['- a\n- [x] b', '- a\n\n- [x] b'],
  ['- a\n## B\nc', '- a\n\n## B\n\nc'],
  ['- # A', '# A'],
  ['a\n---\nb', 'a\n\n---\n\nb'],
  [
    '| <a> | b |\n|---|--:|\n| oak, dry | 2 |\n\nnext',
    '| <a>      | b   |\n| -------- | --: |\n| oak, dry | 2   |\n\nnext',
  ],
  ['```\nls\n\n\tx\n```\nnext', '```\nls\n\n\tx\n```\n\nnext'],
])('Markdown that is typed becomes what it says: %j', (text, markdown) => {
  expect(typed(text)).toBe(markdown);
});

test.each([
  ['Enter', '1. a\n2.\n3. b', '1. a\n\nso\n\n2. b'],
  ['Tab', '1. a\n2. \n   - c\n3. b', '1. a\n\nso\n\n- c\n\n2. b'],
])('a line that %s takes out of a numbered list leaves those below it their count', (key, before, after) => {
  const editor = open(before);
  editor.commands.setTextSelection(8);
  editor.view.dom.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey: key === 'Tab' }));
  writeTyped(editor.view, ['so']);
  editor.state.doc.check();
  expect(writeBlocks(editor.state.doc.content)).toBe(after);
});

test('a task within a list parts it, and joins the tasks beside it', () => {
  const editor = open('- a\n- \n- c\n\n');
  editor.commands.setTextSelection(8);
  writeTyped(editor.view, ['[x] b']);
  expect(writeBlocks(editor.state.doc.content)).toBe('- a\n\n- [x] b\n\n- c');
});

test.each(['- a\n- b\n\nnext', '- a\n\nnext', '1. a\n\nnext', '## a\nnext'])(
  'behind a list or a heading one writes on the last line: %j',
  (text) => {
    const editor = open();
    writeTyped(editor.view, [text]);
    expect([editor.state.doc.lastChild?.textContent, editor.state.doc.childCount]).toEqual(['next', 2]);
  },
);

test.each([
  ['1. one\n2. two\n3. three', '1. one\n\n   two\n2. three', '1. onetwo\n2. three'],
  ['- one\n- two\n  - a\n  - b', '- one\n\n  two\n  - a\n  - b', '- onetwo\n  - a\n  - b'],
  ['- one\n  - a\n- two\n- three', '- one\n  - a\n\n  two\n- three', '- one\n  - atwo\n- three'],
  ['- one\n- two', '- one\n\ntwo', '- onetwo'],
  ['- one\n  - a\n  - two', '- one\n  - a\n\n    two', '- one\n  - atwo'],
  ['- [ ] one\n- [ ]\n- [x] two\n- [ ] c', '- [ ] one\n- [x] two\n- [ ] c', '- [ ] one\n\n  two\n- [ ] c'],
  ['> one\n>\n> two\n>\n> c', '> onetwo\n>\n> c', '> onetwo\n>\n> c'],
  ['1. one\n\ntwo\n\n1. c', '1. onetwo\n2. c', '1. onetwo\n2. c'],
])(
  'Backspace before "two" takes its mark or an empty line, then joins it to the line above: %j',
  (before, once, twice) => {
    const press = (ctrlKey: boolean) => {
      const editor = open(before);
      editor.state.doc.descendants(({ text }, place) => {
        if (text === 'two') editor.commands.setTextSelection(place);
      });
      return [once, twice].map(() => {
        editor.view.dom.dispatchEvent(new KeyboardEvent('keydown', { key: 'Backspace', ctrlKey }));
        return writeBlocks(editor.state.doc.content);
      });
    };
    expect([press(false), press(true)]).toEqual([
      [once, twice],
      [once, twice],
    ]);
  },
);

test('Delete in an empty item takes that alone, and the next one keeps its tick', () => {
  const editor = open('- [ ] a\n- [ ]\n- [x] b');
  editor.commands.setTextSelection(8);
  editor.view.dom.dispatchEvent(new KeyboardEvent('keydown', { key: 'Delete' }));
  const { $from } = editor.state.selection;
  expect([writeBlocks(editor.state.doc.content), $from.parent.textContent, $from.parentOffset]).toEqual([
    '- [ ] a\n- [x] b',
    'b',
    0,
  ]);
});

test.each(['| a |\n| - |\n| b |', '```\nls\n  cd\n```'])(
  'one Backspace or Delete too many beside it leaves this as it is: %j',
  (block) => {
    const text = `one\n\n${block}\n\ntwo`;
    const editor = open(text);
    const edges: number[] = [];
    editor.state.doc.forEach((line, start) => {
      edges.push(start + 1, start + 1 + line.content.size);
    });
    edges.slice(1, -1).forEach((edge, index) => {
      editor.commands.setTextSelection(edge);
      const key = index % 2 ? 'Backspace' : 'Delete';
      editor.view.dom.dispatchEvent(new KeyboardEvent('keydown', { key }));
    });
    expect(writeBlocks(editor.state.doc.content)).toBe(text);
  },
);

test('whoever is writing stays in the text with Tab, whoever comes by goes on', () => {
  const editor = open('- one');
  const leaves = (shiftKey = false) =>
    editor.view.dom.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Tab', shiftKey, bubbles: true, cancelable: true }),
    );
  editor.commands.setTextSelection(6);
  expect(leaves()).toBe(false);
  editor.commands.setContent('<p>Rent</p>');
  editor.commands.focus('end');
  writeTyped(editor.view, [':']);
  expect([leaves(), leaves(true), editor.getText()]).toEqual([false, false, 'Rent:\t']);
  editor.view.dom.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect(leaves()).toBe(true);
});

test('the keys for the beginning of a text find it before a box, and mark up to it', () => {
  const editor = open('- [ ] one\n\nend');
  const press = (shiftKey: boolean) =>
    editor.view.dom.dispatchEvent(new KeyboardEvent('keydown', { key: 'Home', ctrlKey: true, shiftKey }));
  press(true);
  const marked = editor.state.doc.textBetween(editor.state.selection.from, editor.state.selection.to, ' ');
  press(false);
  expect([marked, editor.state.selection.from, editor.state.selection.empty]).toEqual(['one end', 3, true]);
});
