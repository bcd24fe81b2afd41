import { fireEvent, render, screen } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ActionItem } from '../../../../shared/bridge/noteRecords.ts';
import { BUILTIN_ACTIONS } from '../../../../shared/storage/builtinActions.ts';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import '../../../settings/i18n.ts';
import { ToastProvider } from '../../kit/toasts/index.ts';
import { NoteActionsManagerDialog } from './NoteActionsManagerDialog.tsx';

test('"Reset" gives a changed built-in action the text that it came with, once that is saved', async () => {
  const [{ translationKey, name, description, prompt } = expect.fail()] = BUILTIN_ACTIONS;
  const texts = { name, description, prompt: 'Only rhymes' };
  const action = { id: 3, ...texts, is_builtin: 1, translation_key: translationKey } as ActionItem;
  const service = fakeService({ getActions: () => [action] });
  onTestFinished(service.stop);
  render(
    <ToastProvider>
      <NoteActionsManagerDialog open onOpenChange={() => undefined} />
    </ToastProvider>,
  );
  await screen.findByDisplayValue('Only rhymes');
  fireEvent.click(screen.getByRole('button', { name: 'Reset' }));
  expect(screen.queryByRole('button', { name: 'Reset' })).toBeNull();
  fireEvent.click(screen.getByRole('button', { name: 'Update' }));
  await vi.waitFor(() =>
    expect(service.calls).toContainEqual(['updateAction', 3, { name, description, prompt }]),
  );
});
