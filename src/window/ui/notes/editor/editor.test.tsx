import { act, fireEvent, render, screen } from '@testing-library/react';
import type { Editor } from '@tiptap/core';
import { createRef } from 'react';
import { expect, test, vi } from 'vitest';
import { WORDS_COMING } from '../../../../shared/windows/wordsComing.ts';
import '../../../settings/index.ts';
import { ToastProvider } from '../../kit/toasts/index.ts';
import { MarkdownNoteEditor, type MarkdownNoteEditorProps } from './MarkdownNoteEditor.tsx';

function open(props: Omit<MarkdownNoteEditorProps, 'sessionKey'>, sessionKey = props.value) {
  const editorRef = createRef<Editor>();
  const onChange = vi.fn();
  const view = (value: string) => (
    <MarkdownNoteEditor
      {...props}
      sessionKey={sessionKey}
      value={value}
      onChange={onChange}
      editorRef={editorRef}
    />
  );
  const { rerender, unmount } = render(view(props.value), { wrapper: ToastProvider });
  return {
    editor: editorRef.current as Editor,
    onChange,
    show: (value: string) => rerender(view(value)),
    unmount,
  };
}

/** Whether the space bar would add one to the text. */
function writesBlank({ view }: Editor): boolean {
  const { from, to } = view.state.selection;
  return !view.someProp('handleTextInput', (take) => take(view, from, to, ' ', () => view.state.tr));
}

test('a value from outside neither echoes nor moves the caret', () => {
  const { editor, onChange, show } = open({ value: 'one two\n\n* kept' });
  act(() => void editor.commands.setTextSelection(4));
  show('one three\n\n* kept');
  expect([editor.state.selection.from, onChange.mock.calls]).toEqual([4, []]);
  act(() => void editor.commands.insertContent('!'));
  expect(onChange.mock.calls).toEqual([['one! three\n\n* kept']]);
});

test('"@" offers people, and the keys choose one', async () => {
  const mentionPeople = ['Ana', 'Bo', 'Anton'].map((name) => ({
    name,
    email: name === 'Anton' ? 't@a.example' : null,
  }));
  const { editor, onChange } = open({ value: '- ask', mentionPeople });
  const press = (key: string) => fireEvent.keyDown(editor.view.dom, { key });
  await act(async () => void editor.chain().setTextSelection(6).insertContent(' @A').run());
  press('Escape');
  expect(screen.queryByText('Anton')).toBeNull();
  await act(async () => void editor.commands.insertContent('N'));
  await screen.findByText('Anton');
  press('ArrowUp');
  press('Enter');
  expect(onChange.mock.lastCall).toEqual(['- ask [@Anton](mention:t%40a.example)']);
  expect([writesBlank(editor), writesBlank(editor)]).toEqual([false, true]);
});

test('the blank behind dictated words is not typed once more, as that behind pasted ones is', async () => {
  const { editor } = open({ value: 'Buy' });
  const paste = (text: string) =>
    act(async () => {
      const clipboardData = { getData: (type: string) => (type === 'text/plain' ? text : ''), files: [] };
      fireEvent.paste(editor.view.dom, { clipboardData });
    });
  editor.view.dom.dispatchEvent(new CustomEvent(WORDS_COMING, { detail: 'milk ' }));
  await paste(' oil ');
  expect(writesBlank(editor)).toBe(true);
  await paste('milk ');
  expect(editor.getText()).toBe('Buy oil milk ');
  expect([writesBlank(editor), writesBlank(editor)]).toEqual([false, true]);
  // They set out for a word that has got its blank since
  editor.view.dom.dispatchEvent(new CustomEvent(WORDS_COMING, { detail: ' eggs ' }));
  await paste(' eggs ');
  expect(editor.getText()).toBe('Buy oil milk eggs ');
});

test('words that a slip of the keys replaced come back, with what was typed right before', () => {
  const { editor, onChange } = open({ value: 'Milk' });
  const type = (text: string) => act(() => void editor.commands.insertContent(text));
  type(' and bread');
  act(() => void editor.commands.selectAll());
  type('s');
  type('o');
  act(() => void editor.commands.undo());
  expect(onChange.mock.calls.flat()).toEqual(['Milk and bread', 's', 'so', 'Milk and bread']);
});

test('what was pasted is taken back alone, however quickly one types before and behind it', () => {
  const { editor, onChange } = open({ value: 'Oil' });
  act(() => void editor.commands.insertContent(' and'));
  act(() => void editor.view.pasteText(' bread'));
  act(() => void editor.commands.insertContent(', too'));
  onChange.mockClear();
  for (let step = 0; step < 3; step++) act(() => void editor.commands.undo());
  expect(onChange.mock.calls.flat()).toEqual(['Oil and bread', 'Oil and', 'Oil']);
});

test('whoever comes back to a text can take back what he did, but not what came from outside', () => {
  const first = open({ value: 'one\n\ntwo' });
  act(() => void first.editor.commands.deleteRange({ from: 1, to: 4 }));
  first.unmount();
  const { editor, onChange } = open({ value: 'From outside\n\ntwo' }, 'one\n\ntwo');
  act(() => void editor.commands.undo());
  expect(onChange.mock.calls).toEqual([['From outsideone\n\ntwo']]);
  act(() => void editor.commands.undo());
  expect(onChange).toHaveBeenCalledTimes(1);
});
