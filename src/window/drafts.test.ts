import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { hasDraft, useDraft } from './drafts.ts';

const open = (place: string) => {
  const { result, rerender, unmount } = renderHook((at: string) => useDraft(at), { initialProps: place });
  return {
    texts: () => result.current[0],
    type: (texts: Record<string, string>) => act(() => result.current[1](texts)),
    look: (at: string) => rerender(at),
    unmount,
  };
};

test('what was typed is there when one comes back, and in no other place', () => {
  const chat = open('chat.1');
  chat.type({ question: 'When' });
  chat.type({ question: 'When is it?' });
  chat.look('chat.2');
  expect(chat.texts()).toEqual({});
  chat.type({ question: 'Who?' });
  chat.look('chat.1');
  expect(chat.texts()).toEqual({ question: 'When is it?' });
  chat.unmount();
  expect(open('chat.2').texts()).toEqual({ question: 'Who?' });

  const again = open('chat.1');
  again.type({});
  expect([again.texts(), hasDraft('chat.1'), hasDraft('chat.2')]).toEqual([{}, false, true]);
});

test('a damaged entry is an empty draft', () => {
  localStorage.setItem('draft.a', '{"question":');
  localStorage.setItem('draft.b', '{"question":7}');
  expect([open('a').texts(), open('b').texts()]).toEqual([{}, { question: '' }]);
});
