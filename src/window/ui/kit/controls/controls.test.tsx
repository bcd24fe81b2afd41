/*
 * Tests the controls through their roles and labels, as a screen reader would find them. The
 * switch and the segmented control are given fixed values, so the tests see what they ask for and
 * not a state that they keep.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { Button, CodeInput, Field, Progress, SegmentedControl, Toggle } from './index.ts';

test('a link can look and act like a button without a button around it', () => {
  const { container } = render(
    <Button asChild className="wide">
      <a href="https://orvane.test/">Read more</a>
    </Button>,
  );
  expect(container.querySelector('button')).toBeNull();
  const link = screen.getByRole('link', { name: 'Read more' });
  // The slot merges the button's attributes into the link, with the kit's class before the
  // caller's.
  expect([link.dataset.slot, link.dataset.variant, link.className]).toEqual([
    'button',
    'default',
    'kit-button wide',
  ]);
});

test('a switch asks for the opposite of what it shows, unless it is disabled', () => {
  const onChange = vi.fn();
  const { rerender } = render(<Toggle checked onChange={onChange} aria-label="Sounds" />);
  const toggle = screen.getByRole('switch', { name: 'Sounds', checked: true });
  fireEvent.click(toggle);
  expect(onChange.mock.calls).toEqual([[false]]);
  // Still on after the click, because the `checked` prop has not changed.
  expect(toggle.getAttribute('aria-checked')).toBe('true');

  rerender(<Toggle checked onChange={onChange} aria-label="Sounds" disabled />);
  fireEvent.click(toggle);
  // The count includes the click before the switch was disabled, so the second click added
  // nothing.
  expect(onChange).toHaveBeenCalledTimes(1);
});

test.each([
  [42.4, '42'],
  [180, '100'],
  [Number.NaN, '0'],
])('a bar that is told %s shows %s per cent', (value, shown) => {
  render(<Progress value={value} />);
  expect(screen.getByRole('progressbar').getAttribute('aria-valuenow')).toBe(shown);
});

test("a field's label leads to its control", () => {
  // The function form of `children` receives the id that the label points to; without passing it
  // on, the lookup by label would fail.
  render(<Field label="Address">{(id) => <CodeInput id={id} defaultValue="localhost" />}</Field>);
  expect(screen.getByLabelText<HTMLInputElement>('Address').value).toBe('localhost');
});

test('a segmented control tells of a new choice, and one that is disabled of none', () => {
  const onChange = vi.fn();
  const options = [
    { value: 'tap', label: 'Tap' },
    { value: 'hold', label: 'Hold' },
    { value: 'shout', label: 'Shout', disabled: true },
  ] as const;
  // `value` stays `tap` whatever is pressed, so each press is judged against the same choice.
  const control = (disabled: boolean) => (
    <SegmentedControl label="Habit" value="tap" {...{ options, onChange, disabled }} />
  );
  const pressAll = () => {
    for (const segment of screen.getAllByRole('radio')) fireEvent.click(segment);
  };
  const { rerender } = render(control(false));
  pressAll();
  // Three presses give one call: `tap` is already chosen and `shout` is disabled.
  expect(onChange.mock.calls).toEqual([['hold']]);
  rerender(control(true));
  // Now the group as a whole is disabled, so even `hold` adds no call.
  pressAll();
  expect(onChange).toHaveBeenCalledTimes(1);
});
