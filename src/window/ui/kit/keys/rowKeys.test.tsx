/*
 * Presses keys in a rendered list and reads from the text of the focused button where they have
 * led.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { followRowKeys } from './rowKeys.ts';

test('arrows lead through the rows and their controls, and Tab goes on from the end of the list', () => {
  render(
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are for the buttons in it
    <div onKeyDown={(event) => followRowKeys(event, 'li')}>
      <ul>
        <li>
          <button type="button">Anna</button>
          <button type="button">Copy 1</button>
          <button type="button">Pin 1</button>
        </li>
        <li>Nothing to press</li>
        <li>
          <button type="button">Copy 2</button>
          <button type="button">Pin 2</button>
        </li>
      </ul>
    </div>,
  );
  // The key goes to whatever has the focus now, so each press below starts where the one before it
  // ended.
  const press = (key: string, shiftKey = false) => {
    fireEvent.keyDown(document.activeElement as Element, { key, shiftKey });
    return document.activeElement?.textContent;
  };
  screen.getByText('Copy 1').focus();
  expect(press('ArrowDown')).toBe('Copy 2');
  expect(press('ArrowDown')).toBe('Copy 2');
  expect(press('ArrowRight')).toBe('Pin 2');
  expect(press('ArrowRight')).toBe('Pin 2');
  // Pin 2 is last in its row, so the way up leads to the last control of the first row, past the
  // row without any.
  expect(press('ArrowUp')).toBe('Pin 1');
  expect(press('ArrowLeft')).toBe('Copy 1');
  expect(press('ArrowLeft')).toBe('Anna');
  // Anna is third from the end, but the row below has two controls: 3 is clamped to 2, which is
  // Copy 2.
  expect(press('ArrowDown')).toBe('Copy 2');
  expect(press('Tab', true)).toBe('Anna');
  expect(press('Tab')).toBe('Pin 2');
});
