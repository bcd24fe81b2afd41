/*
 * Runs the delayed move of the focus on fake timers, with a pass to a button in between.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { focusHeadingLater } from './focusHeading.ts';
import { passFocusTo } from './freeFocus.ts';

test('a heading takes the focus from the button that got it from the pressed one', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  document.body.innerHTML = '<h1>Models</h1><button>Back</button>';
  const [heading, button] = ['h1', 'button'].map((name) => document.querySelector<HTMLElement>(name));
  // The body has the focus at this call, so the heading gets it later because a passed focus
  // counts as free.
  focusHeadingLater(() => heading ?? null);
  if (button) passFocusTo(button);
  expect(document.activeElement).toBe(button);
  vi.runAllTimers();
  expect(document.activeElement).toBe(heading);
});
