/*
 * Presses Escape twice on a selecting hook, first within a composition and then plainly.
 */
import { act, fireEvent, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { useTurnSelection } from './useTurnSelection.ts';

test('an Escape ends the selecting of turns, and not one that ends the composing of a character', () => {
  const { result } = renderHook(() => useTurnSelection(true));
  act(() => result.current.begin());
  // The composing Escape has to come first: only while the selecting is still on can `true` show
  // that it was ignored.
  const isOn = [{ isComposing: true }, {}].map((more) => {
    fireEvent.keyDown(document.body, { key: 'Escape', ...more });
    return result.current.segmentIds !== null;
  });
  expect(isOn).toEqual([true, false]);
});
