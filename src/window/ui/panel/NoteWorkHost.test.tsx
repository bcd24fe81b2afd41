import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, onTestFinished, test } from 'vitest';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { getSettings, useSettingsStore } from '../../settings/index.ts';
import { ToastProvider } from '../kit/toasts/index.ts';
import { NoteWorkHost } from './NoteWorkHost.tsx';

test('a snippet that another program has replaced comes back, and what it added besides stays', async () => {
  const service = fakeService();
  onTestFinished(service.stop);
  const terms = (replacement: string) => ({ trigger: 'terms', replacement });
  const added = { trigger: 'sig', replacement: 'Bye' };
  useSettingsStore.setState({ snippets: [terms('Net 90'), added] });
  render(
    <ToastProvider>
      <NoteWorkHost />
    </ToastProvider>,
  );
  act(() => service.push('onSnippetsLostToProgram', { lost: [terms('Net 30')], written: [terms('Net 90')] }));
  await screen.findByText('Another program has changed “terms”');
  fireEvent.click(screen.getByRole('button', { name: 'Undo' }));
  expect(getSettings().snippets).toEqual([added, terms('Net 30')]);
});
