/*
 * Checks that mouse events on the cancel button bubble up to the window, while a click calls
 * onCancel once.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { PillCancelControl } from './PillCancelControl.tsx';

const seen: string[] = [];
const note = ({ type }: Event) => void seen.push(type);
const events = ['mousedown', 'contextmenu'];
// Listeners on the window outlive the rendered component, so they have to be removed by hand.
afterEach(() => {
  for (const event of events) window.removeEventListener(event, note);
});

// An open menu closes at a press beside it, and the window's own script keeps the browser's menu away
test('a press on the cancel control is heard by the whole window', () => {
  for (const event of events) window.addEventListener(event, note);
  const onCancel = vi.fn();
  render(
    <PillCancelControl
      visible
      fused={false}
      pill={{ current: null }}
      pillWidth={98}
      pillHeight={36}
      pillState="recording"
      ariaLabel="Cancel recording"
      onCancel={onCancel}
      onFusedSkinChange={() => undefined}
    />,
  );
  const button = screen.getByRole('button');
  fireEvent.mouseDown(button);
  fireEvent.click(button);
  fireEvent.contextMenu(button);
  // The click is not in the list because no listener was added for it.
  expect(seen).toEqual(events);
  expect(onCancel).toHaveBeenCalledOnce();
});
