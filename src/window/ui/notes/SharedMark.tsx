/*
 * Draws a small icon for a folder with a shared space and nothing for others. Its spoken label is
 * built from the team's name, which is undefined while the sync status holds no team.
 */
import { useTranslation } from 'react-i18next';
import type { FolderItem } from '../../../shared/bridge/noteRecords.ts';
import { useSyncStatus } from '../../account/syncStatus.ts';
import { sharingText } from '../../notes/tree/folderSharing.ts';
import { UsersIcon } from '../kit/icons/index.ts';

/** Stands behind the name of a folder that others see. */
export function SharedMark({ folder }: { folder: Pick<FolderItem, 'shared_space_id'> }) {
  const { t } = useTranslation();
  const { shared: team } = useSyncStatus();
  if (!folder.shared_space_id) return null;
  return <UsersIcon size={12} role="img" aria-label={sharingText(team?.teamName, t)} />;
}
