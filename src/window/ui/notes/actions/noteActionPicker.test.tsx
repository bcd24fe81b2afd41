import { render, screen } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ActionItem } from '../../../../shared/bridge/noteRecords.ts';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import '../../../settings/i18n.ts';
import { NoteActionPicker } from './NoteActionPicker.tsx';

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
