import { act, render, screen } from '@testing-library/react';
import { expect, onTestFinished, test } from 'vitest';
import { OFF_STATUS } from '../../../shared/account/offStatus.ts';
import type { OverruledNote } from '../../../shared/bridge/accountRecords.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { ToastProvider } from '../kit/toasts/index.ts';
import { useSyncToasts } from './useSyncToasts.tsx';

function Host() {
  useSyncToasts();
  return null;
}

test('a note has one notice, however often its text gives way, and an Undo only where that can be done', async () => {
  const service = fakeService();
  onTestFinished(service.stop);
  render(
    <ToastProvider>
      <Host />
    </ToastProvider>,
  );
  const tell = (...overruled: OverruledNote[]) =>
    act(() => service.push('onSyncStatusChanged', { ...OFF_STATUS, overruled }));
  const plan = { noteId: 1, title: 'Plan', mayReturn: true };
  tell({ ...plan, keptId: 5 });
  tell();
  tell({ ...plan, keptId: 6 }, { noteId: 2, title: 'Rome', keptId: 7, mayReturn: false });
  await screen.findByText(/“Rome” was changed/);
  await expect.poll(() => screen.getAllByText(/“Plan” was changed/).length).toBe(1);
  expect(screen.getAllByRole('button', { name: 'Undo' })).toHaveLength(1);
});
