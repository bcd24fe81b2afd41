/*
 * Renders a toggle, a select and a segmented row with `disabled` set, and checks that the buttons
 * inside them are disabled as well.
 */
import { render, screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { SettingsSegmentedRow, SettingsSelectRow, SettingsToggleRow } from './index.ts';

it('a row that is disabled has no control that can be used', () => {
  const choice = {
    value: 'a',
    options: ['a', 'b'].map((value) => ({ value, label: value })),
    disabled: true,
  };
  const refuse = () => expect.unreachable();
  render(
    <>
      <SettingsToggleRow title="Toggle" checked onChange={refuse} disabled />
      <SettingsSelectRow title="Select" {...choice} onValueChange={refuse} />
      <SettingsSegmentedRow title="Segmented" {...choice} onChange={refuse} />
    </>,
  );
  // One switch, one combobox and a radio for each of the two options make four buttons. A role
  // that is not found throws here.
  const controls = ['switch', 'combobox', 'radio'].flatMap((role) =>
    screen.getAllByRole<HTMLButtonElement>(role),
  );
  expect(controls.map(({ disabled }) => disabled)).toEqual([true, true, true, true]);
});
