/*
 * Checks that the meeting entry changes its text with isMeetingRecorded but calls the same
 * callback.
 */
import { render, screen } from '@testing-library/react';
import type { ComponentProps } from 'react';
import { expect, test, vi } from 'vitest';
import '../../../settings/index.ts';
import { PillCommandMenu } from './PillCommandMenu.tsx';

test.each([
  [false, 'Start meeting recording'],
  [true, 'Return to recording'],
])('while a meeting is recorded (%s) the menu offers "%s"', (isMeetingRecorded, text) => {
  // isRecording is left out and so counts as false; if it were true, there would be no meeting
  // entry.
  const given = { buttonRef: { current: null }, isMeetingRecorded, onStartMeeting: vi.fn() };
  render(<PillCommandMenu {...(given as unknown as ComponentProps<typeof PillCommandMenu>)} />);
  screen.getByRole('menuitem', { name: text }).click();
  expect(given.onStartMeeting).toHaveBeenCalledOnce();
});
