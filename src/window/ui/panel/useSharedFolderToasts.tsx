import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { SyncSharedStatus } from '../../../shared/bridge/accountRecords.ts';
import { groupBy } from '../../../shared/groupBy.ts';
import { requestSyncNow, useSyncStatus } from '../../account/syncStatus.ts';
import { bridge } from '../../bridge/index.ts';
import { openContainer } from '../../panel/panelNavigation.ts';
import { ToastActionButton, useToast } from '../kit/toasts/index.ts';

/** Its notes come with the next pass. */
async function openSharedFolder(spaceId: string): Promise<void> {
  await bridge.syncOpenSharedFolder(spaceId);
  await requestSyncNow();
  const folder = (await bridge.getFolders()).find(({ shared_space_id }) => shared_space_id === spaceId);
  if (folder) openContainer(folder.space_id, folder.id);
}

/** Says who has been given a folder's key, and asks before a folder of somebody else's is let in. */
export function useSharedFolderToasts(): void {
  const { t } = useTranslation();
  const { toast, dismiss } = useToast();
  const { newReaders, invitations } = useSyncStatus().shared ?? {};
  /** By space, the question that stands on the screen. */
  const asked = useRef(new Map<string, string>());
  /** By the people's names, what still stands there. Who joins a team is given the keys of all its folders at once. */
  const told = useRef(new Map<string, { id: string; folders: string[] }>());
  // Each status has lists of its own, also where nothing has changed
  const news = JSON.stringify(newReaders ?? []);

  useEffect(() => {
    const newReaders: NonNullable<SyncSharedStatus['newReaders']> = JSON.parse(news);
    if (newReaders.length === 0) return;
    const separator = t('common.listSeparator');
    const readersOf = (folder: string) =>
      newReaders
        .filter((reader) => reader.folder === folder)
        .map(({ name }) => name ?? t('settingsPage.sync.shared.teammate'))
        .join(separator);
    for (const [names, added] of groupBy(new Set(newReaders.map(({ folder }) => folder)), readersOf)) {
      const former = told.current.get(names);
      if (former) dismiss(former.id);
      const folders = [...new Set([...(former?.folders ?? []), ...added])];
      const id = toast({
        title: t('settingsPage.sync.shared.newReaders', { folder: folders.join(separator), names }),
        duration: 0,
        onGone: () => {
          if (told.current.get(names)?.id === id) told.current.delete(names);
        },
      });
      told.current.set(names, { id, folders });
    }
    void bridge.syncNewReadersTold();
  }, [news, t, toast, dismiss]);

  useEffect(() => {
    for (const [spaceId, toastId] of asked.current) {
      if (invitations?.some((invitation) => invitation.spaceId === spaceId)) continue;
      // Answered on the account's page or on another device
      dismiss(toastId);
      asked.current.delete(spaceId);
    }
    for (const { spaceId, name } of invitations ?? []) {
      if (asked.current.has(spaceId)) continue;
      const open = () => {
        dismiss(id);
        void openSharedFolder(spaceId);
      };
      const id = toast({
        title: t('settingsPage.sync.shared.invitation', { folder: name }),
        duration: 0,
        action: (
          <ToastActionButton onClick={open}>{t('settingsPage.sync.shared.openFolder')}</ToastActionButton>
        ),
      });
      asked.current.set(spaceId, id);
    }
  }, [invitations, t, toast, dismiss]);
}
