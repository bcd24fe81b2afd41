// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { FakeWindow } from '../../windows/testing/fakeShell.ts';
import { lettersBesideCaret } from './takesText.ts';

it.each([
  ['<p>one</p><p>two</p>', 1, ['o', '']],
  ['<p>one</p><p><b>two</b></p>', 1, ['o', '']],
  ['<p>one<br>two</p>', 2, ['\n', 'tw']],
  ['<p>one<br>two</p>', 1, ['e', '\nt']],
  ['<p>one</p><p><br></p>', 0, ['', '\n']],
])('reads what stands beside the caret in its own line: %s', async (text, offset, expected) => {
  document.body.innerHTML = `<div contenteditable="true" tabindex="0">${text}</div>`;
  const field = document.body.firstElementChild as HTMLElement;
  field.focus();
  getSelection()?.collapse(field.lastElementChild, offset);
  const evaluate = async (question: string) => new Function(`return ${question}`)();
  const page = Object.assign(new FakeWindow(1, { path: '/' }), { evaluate, focused: true });
  expect(await lettersBesideCaret([page])).toEqual(expected);
});
