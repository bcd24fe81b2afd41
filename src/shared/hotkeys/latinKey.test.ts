/*
 * Checks the name a pressed key gets on layouts with and without Latin letters.
 */
import { expect, test } from 'vitest';
import { latinKey } from './latinKey.ts';

// `ж` keeps its sign because only letter places and the comma are translated.
test.each([
  ['ؤ', 'KeyC', 'c'],
  ['لا', 'KeyB', 'b'],
  ['б', 'Comma', ','],
  ['ж', 'Semicolon', 'ж'],
  // Of a French and a German keyboard
  ['a', 'KeyQ', 'a'],
  ['ü', 'BracketLeft', 'ü'],
  ['Escape', 'Escape', 'Escape'],
])('%s on %s is known as %s', (key, code, name) => {
  expect(latinKey({ key, code })).toBe(name);
});
