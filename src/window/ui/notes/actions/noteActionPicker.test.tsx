import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { ActionItem } from '../../../../shared/bridge/noteRecords.ts';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import '../../../settings/i18n.ts';
import { NoteActionPicker } from './NoteActionPicker.tsx';

afterEach(cleanup);

test('a meeting without a summary can get its first one from an action of the user', async () => {
  const [builtIn, own] = [
    { id: 1, name: 'Tidy', is_builtin: 1 },
    { id: 2, name: 'For the board', is_builtin: 0 },
  ] as [ActionItem, ActionItem];
  onTestFinished(fakeService({ getActions: () => [builtIn, own] }).stop);
  const run = vi.fn();
  render(<NoteActionPicker ownOnly onRunAction={run} onManageActions={() => undefined} />);
  (await screen.findByRole('button', { name: 'For the board' })).click();
  expect(run).toHaveBeenCalledExactlyOnceWith(own);
  expect(screen.queryByRole('button', { name: 'Tidy' })).toBeNull();
});

test('an action stays where it was pressed, and leads the next time', async () => {
  const actions = [4, 5, 6].map((id) => ({ id, name: `Action ${id}`, is_builtin: 0 })) as ActionItem[];
  onTestFinished(fakeService({ getActions: () => actions }).stop);
  const show = () =>
    render(<NoteActionPicker onRunAction={() => undefined} onManageActions={() => undefined} />);
  const chips = () => screen.getAllByRole('button', { name: /^Action/ }).map((chip) => chip.textContent);
  const { unmount } = show();
  fireEvent.click(await screen.findByRole('button', { name: 'Action 5' }));
  expect(chips()).toEqual(['Action 4', 'Action 5']);
  unmount();
  show();
  expect(chips()).toEqual(['Action 5', 'Action 4']);
});
