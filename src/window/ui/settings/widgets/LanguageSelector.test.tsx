import { fireEvent, render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { expect, it, vi } from 'vitest';
import { LanguageSelector } from './LanguageSelector.tsx';

it('takes the Enter that ends a composed word for the input method, and the next one for the choice', async () => {
  const onChange = vi.fn();
  render(<LanguageSelector ariaLabel="You speak" value="auto" onChange={onChange} />);
  await userEvent.click(screen.getByRole('combobox', { name: 'You speak' }));
  await userEvent.keyboard('welsh');
  const search = screen.getByRole('combobox', { name: 'Search languages' });
  fireEvent.keyDown(search, { key: 'Enter', isComposing: true });
  expect(onChange).not.toHaveBeenCalled();
  fireEvent.keyDown(search, { key: 'Enter' });
  expect(onChange).toHaveBeenCalledWith('cy');
});
