import { NewestRequest } from '../../../shared/async/newestRequest.ts';
import type { FolderItem } from '../../../shared/bridge/noteRecords.ts';
import { bridge } from '../../bridge/index.ts';
import { containerKeyOf, containerOf } from './containerKeys.ts';
import { setNoteState } from './noteState.ts';

const viewRequests = new NewestRequest();
const folderRequests = new NewestRequest();

export async function refreshViewCounts(): Promise<void> {
  const isNewest = viewRequests.begin();
  const counts = await bridge.getNoteViewCounts().catch(() => null);
  if (!isNewest()) return;
  setNoteState(({ viewCounts, viewsVersion }) => ({
    viewCounts: counts ?? viewCounts,
    viewsVersion: viewsVersion + 1,
  }));
}

/** Reads the folders and all counts anew. */
export async function refreshFolders(): Promise<FolderItem[]> {
  void refreshViewCounts();
  const isNewest = folderRequests.begin();
  const [folders, rows] = await Promise.all([bridge.getFolders(), bridge.getFolderNoteCounts()]);
  const counts = Object.fromEntries(rows.map((row) => [containerKeyOf(containerOf(row)), row.count]));
  if (isNewest()) setNoteState({ folders, counts });
  return folders;
}
