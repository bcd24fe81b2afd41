/*
 * Checks that placeholders match in any case, while the name of the calendar event must match to
 * the letter once trimmed.
 */
import { expect, test } from 'vitest';
import { isRegenerableNoteTitle } from './regenerableNoteTitle.ts';

test.each([
  ['', true],
  [' untitled ', true],
  ['NEW MEETING', true],
  [undefined, true],
  ['Sans titre', true],
  [' Budget review ', true],
  ['budget review', false],
  ['My notes', false],
])('the application may replace the title %j: %j', (title, answer) => {
  expect(isRegenerableNoteTitle(title, ['sans titre ', ' '], 'Budget review')).toBe(answer);
});
