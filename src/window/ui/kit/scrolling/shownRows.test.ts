import { expect, test } from 'vitest';
import { shownRows } from './shownRows.ts';

test('a row that is scrolled away stays while it has the focus or an open menu', () => {
  document.body.innerHTML = [0, 1, 2, 3, 90]
    .map((index) => `<p data-index="${index}"><button>${index}`)
    .join('');
  const buttons = document.querySelectorAll('button');
  const shown = () => shownRows(document.body, { startIndex: 20, endIndex: 21, overscan: 1, count: 50 }, [5]);
  expect(shown()).toEqual([5, 19, 20, 21, 22]);
  buttons[1]?.focus();
  buttons[3]?.setAttribute('data-state', 'open');
  // Such a row has gone from the list
  buttons[4]?.setAttribute('data-state', 'open');
  expect(shown()).toEqual([1, 3, 5, 19, 20, 21, 22]);
});
