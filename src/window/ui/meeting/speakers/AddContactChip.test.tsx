/*
 * Drives the chip as a user would, through its button, field and alert, with two profiles of which
 * one already has the address that is typed first. It then types a free address and saves it.
 */
import { render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import '../../../settings/index.ts';
import { AddContactChip } from './AddContactChip.tsx';

test('an address can be changed, and one that somebody else has is asked about', async () => {
  const [ana, jonas] = [
    { id: 1, display_name: 'Ana', email: 'ana@old' },
    { id: 2, display_name: 'Jonas', email: 'jonas@firm.test' },
  ];
  const onAttachEmail = vi.fn();
  render(<AddContactChip person={ana} speakerProfiles={[ana, jonas]} onAttachEmail={onAttachEmail} />);
  await userEvent.click(screen.getByRole('button', { name: 'Change address' }));
  const field = screen.getByDisplayValue('ana@old');
  await userEvent.clear(field);
  // The capital J differs from the stored address, so the alert also shows that the comparison
  // ignores case.
  await userEvent.type(field, 'Jonas@firm.test');
  expect(screen.getByRole('alert').textContent).toContain('Ana and Jonas become one person');
  await userEvent.clear(field);
  await userEvent.type(field, 'ana@firm.test');
  expect(screen.queryByRole('alert')).toBeNull();
  await userEvent.click(screen.getByRole('button', { name: 'Save' }));
  // Comparing the whole list of calls also proves that nothing was attached while the taken
  // address stood in the field.
  expect(onAttachEmail.mock.calls).toEqual([[1, 'ana@firm.test']]);
});
