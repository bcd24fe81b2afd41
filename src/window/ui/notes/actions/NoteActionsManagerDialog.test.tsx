import { fireEvent, render, screen } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ActionItem } from '../../../../shared/bridge/noteRecords.ts';
import { BUILTIN_ACTIONS } from '../../../../shared/storage/builtinActions.ts';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { i18n } from '../../../settings/i18n.ts';
import { ToastProvider } from '../../kit/toasts/index.ts';
import { NoteActionsManagerDialog } from './NoteActionsManagerDialog.tsx';

function openWith(changes: Partial<ActionItem>) {
  const [{ translationKey, name, description, prompt } = expect.fail()] = BUILTIN_ACTIONS;
  const texts = { name, description, prompt };
  const action = {
    id: 3,
    ...texts,
    is_builtin: 1,
    translation_key: translationKey,
    ...changes,
  } as ActionItem;
  const service = fakeService({ getActions: () => [action] });
  onTestFinished(service.stop);
  render(
    <ToastProvider>
      <NoteActionsManagerDialog open onOpenChange={() => undefined} />
    </ToastProvider>,
  );
  return { service, texts };
}

test('"Reset" gives a changed built-in action the text that it came with, once that is saved', async () => {
  const { service, texts } = openWith({ prompt: 'Only rhymes' });
  await screen.findByDisplayValue('Only rhymes');
  fireEvent.click(screen.getByRole('button', { name: 'Reset' }));
  expect(screen.queryByRole('button', { name: 'Reset' })).toBeNull();
  fireEvent.click(screen.getByRole('button', { name: 'Update' }));
  await vi.waitFor(() => expect(service.calls).toContainEqual(['updateAction', 3, texts]));
});

test("a built-in action is named in the user's language, or as he has named it", async () => {
  await i18n.changeLanguage('de');
  onTestFinished(() => void i18n.changeLanguage('en'));
  openWith({ id: 4, description: 'So wie ich es will' });
  await screen.findByRole('button', { name: 'Notizen erstellen' });
  const fields = screen.getAllByRole<HTMLInputElement>('textbox').map(({ value }) => value);
  expect(fields.slice(0, 2)).toEqual(['Notizen erstellen', 'So wie ich es will']);
});
