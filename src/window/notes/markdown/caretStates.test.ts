import { Editor } from '@tiptap/core';
import { expect, it } from 'vitest';
import { joinTexts } from '../../../shared/notes/joinTexts.ts';
import { changeDocument } from './changeDocument.ts';
import { readDocument, writeBlocks } from './noteMarkdown.ts';
import { noteExtensions } from './noteSchema.ts';

/** The caret is at the "|". */
function open(markdown: string): Editor {
  const { content } = readDocument(markdown);
  const editor = new Editor({ extensions: noteExtensions(), content, enablePasteRules: false });
  let caret = 0;
  editor.state.doc.descendants((node, place) => {
    if (node.text?.includes('|')) caret = place + node.text.indexOf('|');
  });
  editor.view.dispatch(editor.state.tr.delete(caret, caret + 1));
  editor.commands.setTextSelection(caret);
  return editor;
}

function press(editor: Editor, keys: string): void {
  for (const name of keys.split(' ')) {
    const [key = '', shift] = name.split('+').reverse();
    editor.view.dom.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey: shift !== undefined }));
  }
}

it.each([
  [
    'a line of a paragraph',
    'Send it to|\n\nLast',
    'Shift+Enter',
    'Send it to\n\nLast\n\nBen',
    'Send it to  \nAda\n\nLast\n\nBen',
  ],
  [
    'a line of the last paragraph',
    'Send it to|',
    'Shift+Enter',
    'Send it to\n\nBen',
    'Send it to  \nAda\n\nBen',
  ],
  [
    'a line that the other goes on with',
    'Send it to|',
    'Shift+Enter',
    'Send it to\nBen',
    'Send it to\nBen  \nAda',
  ],
  [
    'a line amid pasted ones',
    'Cid\nDora|\nEmil',
    'Enter',
    'Cid\nDora\nEmil\n\nBen',
    'Cid\nDora\n\nAda\nEmil\n\nBen',
  ],
  ['words before a line that is set in', '|&#x9;Cid', '', '&#x9;Cid and Ben', 'Ada\tCid and Ben'],
  ['a heading', '## Top|', 'Enter', '## Top\n\nBen', '## Top\n\nAda\n\nBen'],
  ['an entry', '- Cid|', 'Enter', '- Cid\n- Ben', '- Cid\n- Ben\n- Ada'],
  ['an entry that is set in', '- Cid|', 'Enter Tab', '- Cid\n- Ben', '- Cid\n  - Ada\n- Ben'],
  ['a number that is set in', '1. Cid|', 'Enter Tab', '1. Cid\n2. Ben', '1. Cid\n   1. Ada\n2. Ben'],
  [
    'a task that is set in',
    '- [ ] Cid|',
    'Enter Tab',
    '- [ ] Cid\n- [ ] Ben',
    '- [ ] Cid\n  - [ ] Ada\n- [ ] Ben',
  ],
  [
    'an entry further out',
    '- Cid\n  - Dora|',
    'Enter Shift+Tab',
    '- Cid\n  - Dora\n  - Ben',
    '- Cid\n  - Dora\n  - Ben\n- Ada',
  ],
  ['a line below a list', '- Cid|', 'Enter Enter', '- Cid\n- Ben', '- Cid\n- Ben\n\nAda'],
])('whoever has begun %s writes on there when another line comes', (_what, before, keys, theirs, after) => {
  const editor = open(before);
  press(editor, keys);
  const written = writeBlocks(editor.state.doc.content);
  const { text } = joinTexts(before.replace('|', ''), written, theirs);
  const read = editor.schema.nodeFromJSON(readDocument(text).content);
  editor.view.dispatch(changeDocument(editor.state, read, { isHere: true }));
  for (const letter of 'Ada') editor.commands.insertContent(letter);
  editor.state.doc.check();
  expect(writeBlocks(editor.state.doc.content)).toBe(after);
});
