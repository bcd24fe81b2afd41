/*
 * Tests both ends of the hidden input that holds the focus while a part loads: its text moves into
 * a field that takes the focus, or the focus returns to where it was. Each test also checks that
 * no input stays behind in the page.
 */
import { act, render, screen } from '@testing-library/react';
import { type ComponentType, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { deferred } from '../../../../shared/async/deferred.ts';
import { lazyPart } from '../lazyPart.tsx';
import { TypedEarly } from './TypedEarly.tsx';

/**
 * React holds this field's text, so the added letters last only if its onChange hears of them.
 */
function Question() {
  const [text, setText] = useState('a draft of ');
  // biome-ignore lint/a11y/noAutofocus: as the chat does
  return <textarea autoFocus value={text} onChange={({ target }) => setText(target.value)} />;
}

test('a text field gets what was typed before its code had come', async () => {
  const code = deferred<{ Question: ComponentType }>();
  const Chat = lazyPart(() => code.promise, 'Question', <TypedEarly label="sidebar.chat" />);
  render(<Chat />);
  // The focus is in the hidden input by now, and setting its value stands for typing.
  (document.activeElement as HTMLInputElement).value = 'timber';
  await act(async () => code.resolve({ Question }));
  expect(await screen.findByRole('textbox')).toHaveProperty('value', 'a draft of timber');
  expect(document.querySelectorAll('input')).toHaveLength(0);
});

test('the focus goes back where no field has asked for it', async () => {
  const { rerender } = render(<button type="button">Chat</button>);
  const button = screen.getByRole('button');
  button.focus();
  rerender(
    <>
      <button type="button">Chat</button>
      <TypedEarly label="sidebar.chat" />
    </>,
  );
  expect(document.activeElement).not.toBe(button);
  // Taking the part away only starts a wait of 500 ms before the focus goes back, hence the
  // repeated check below.
  rerender(<button type="button">Chat</button>);
  await vi.waitFor(() => expect(document.activeElement).toBe(screen.getByRole('button')));
  expect(document.querySelectorAll('input')).toHaveLength(0);
});
