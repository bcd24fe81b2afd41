import { act, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { I18nextProvider } from 'react-i18next';
import { expect, onTestFinished, test } from 'vitest';
import { OFF_STATUS } from '../../../shared/account/offStatus.ts';
import type { SyncSharedStatus } from '../../../shared/bridge/accountRecords.ts';
import type { FolderItem } from '../../../shared/bridge/noteRecords.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { getNoteState } from '../../notes/store/index.ts';
import { usePanelStore } from '../../panel/panelNavigation.ts';
import { i18n } from '../../settings/i18n.ts';
import { ToastProvider } from '../kit/toasts/index.ts';
import { useSharedFolderToasts } from './useSharedFolderToasts.tsx';

function Host() {
  useSharedFolderToasts();
  return null;
}

function open(service: ReturnType<typeof fakeService>) {
  onTestFinished(service.stop);
  render(
    <I18nextProvider i18n={i18n}>
      <ToastProvider>
        <Host />
      </ToastProvider>
    </I18nextProvider>,
  );
  return (shared: Partial<SyncSharedStatus>) =>
    act(() => service.push('onSyncStatusChanged', { ...OFF_STATUS, shared: shared as SyncSharedStatus }));
}

test('whoever is given several folders is named in one notice', async () => {
  const push = open(fakeService());
  const tell = (name: string, ...folders: string[]) =>
    push({ newReaders: folders.map((folder) => ({ name, folder })) });
  tell('Dora', 'Launch', 'Trips');
  await screen.findByText('“Launch, Trips” can now be read by: Dora');
  tell('Eli', 'Launch');
  tell('Dora', 'Staff');
  await screen.findByText('“Launch, Trips, Staff” can now be read by: Dora');
  await expect.poll(() => screen.getAllByText(/can now be read by/).length).toBe(2);
});

test('a folder that somebody shares opens where its notes are', async () => {
  const folder = { id: 5, space_id: 1, name: 'Launch', shared_space_id: 'launch' } as FolderItem;
  const service = fakeService({
    syncOpenSharedFolder: () => ({ success: true }),
    syncNow: () => OFF_STATUS,
    getFolders: () => [folder],
  });
  open(service)({ invitations: [{ spaceId: 'launch', name: 'Launch' }] });
  await userEvent.click(await screen.findByRole('button', { name: 'Open folder' }));
  await expect.poll(() => usePanelStore.getState().activeView).toBe('personal-notes');
  expect(getNoteState().activeContext).toMatchObject({ folderId: 5 });
});
