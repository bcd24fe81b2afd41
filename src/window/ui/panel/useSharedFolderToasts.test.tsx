import { act, render, screen } from '@testing-library/react';
import { I18nextProvider } from 'react-i18next';
import { expect, onTestFinished, test } from 'vitest';
import { OFF_STATUS } from '../../../shared/account/offStatus.ts';
import type { SyncSharedStatus } from '../../../shared/bridge/accountRecords.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { i18n } from '../../settings/i18n.ts';
import { ToastProvider } from '../kit/toasts/index.ts';
import { useSharedFolderToasts } from './useSharedFolderToasts.tsx';

function Host() {
  useSharedFolderToasts();
  return null;
}

test('whoever is given several folders is named in one notice', async () => {
  const service = fakeService();
  onTestFinished(service.stop);
  render(
    <I18nextProvider i18n={i18n}>
      <ToastProvider>
        <Host />
      </ToastProvider>
    </I18nextProvider>,
  );
  const tell = (name: string, ...folders: string[]) => {
    const newReaders = folders.map((folder) => ({ name, folder }));
    act(() =>
      service.push('onSyncStatusChanged', { ...OFF_STATUS, shared: { newReaders } as SyncSharedStatus }),
    );
  };
  tell('Dora', 'Launch', 'Trips');
  await screen.findByText('“Launch, Trips” can now be read by: Dora');
  tell('Eli', 'Launch');
  tell('Dora', 'Staff');
  await screen.findByText('“Launch, Trips, Staff” can now be read by: Dora');
  await expect.poll(() => screen.getAllByText(/can now be read by/).length).toBe(2);
});
