/*
 * Exercises the storage hook against the test environment's real localStorage, with one entry,
 * `list`, shared by the tests and cleared before each. Console errors are silenced because the
 * failing cases log on purpose.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useLocalStorage } from './useLocalStorage.ts';

beforeEach(() => {
  localStorage.clear();
  vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(() => vi.restoreAllMocks());

const open = (fallback: number[] = [1]) => renderHook(() => useLocalStorage('list', fallback)).result;
const stored = () => localStorage.getItem('list');

test('the default is stored, changed from the latest value, and written anew after a removal', () => {
  const list = open();
  expect([list.current[0], stored()]).toEqual([[1], '[1]']);
  act(() => {
    // Both changes run before a new render, so the second must start from the hook's ref, not from
    // the rendered value: [1] becomes [1, 2], then [1, 2, 3].
    list.current[1]((current) => [...current, 2]);
    list.current[1]((current) => [...current, 3]);
  });
  expect([list.current[0], stored()]).toEqual([[1, 2, 3], '[1,2,3]']);
  act(() => list.current[2]());
  expect([list.current[0], stored()]).toEqual([[1], null]);
  // Removal leaves the entry absent; only a new mount finds null and stores the default again.
  open();
  expect(stored()).toBe('[1]');
});

test('an entry that cannot be read gives the default and is left as it was', () => {
  localStorage.setItem('list', '[1,');
  expect(open([7]).current[0]).toEqual([7]);
  expect(stored()).toBe('[1,');
});

test('a value that cannot be stored is not taken', () => {
  const { result } = renderHook(() =>
    useLocalStorage('list', 1, {
      serialize: (value) => {
        if (value > 1) throw new Error('full');
        return String(value);
      },
    }),
  );
  act(() => result.current[1](2));
  expect([result.current[0], stored()]).toEqual([1, '1']);
});
