/*
 * Shows the page of one space, or of one folder in it when `folder` is given. `useContainerNotes`
 * picks the source of the notes and returns the same shape for both cases; the page takes `items`
 * and `total` from it and hands the rest on to the list as its paging. From the folders in view it
 * works out whether anything is shared, which decides the icon, the subtitle and the intro
 * callout. `items` is null until the first page is there, and the list waits for that.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { FolderItem, SpaceItem } from '../../../../shared/bridge/noteRecords.ts';
import { useSyncStatus } from '../../../account/syncStatus.ts';
import { createNote } from '../../../notes/createNote.ts';
import { folderDisplayName, spaceDisplayName } from '../../../notes/folderNames.ts';
import {
  folderContainerKey,
  loadMoreContainer,
  setActiveNoteId,
  spaceContainerKey,
  useFolders,
  useNoteStore,
} from '../../../notes/store/index.ts';
import { sharingText } from '../../../notes/tree/folderSharing.ts';
import { usePagedNotes } from '../../../notes/usePagedNotes.ts';
import { readPreference, writePreference } from '../../../preferences.ts';
import { ContainerAskBar } from '../../chat/ContainerAskBar.tsx';
import { FolderIcon, LockIcon } from '../../kit/icons/index.ts';
import { Callout } from '../../kit/page/index.ts';
import { AddExistingNotesDialog } from './AddExistingNotesDialog.tsx';
import { ListPage, NewNoteButton } from './ListPage.tsx';
import { NoteList } from './NoteList.tsx';

/**
 * Raising `version` shows the callout again to those who dismissed it: a stored 1 is below 2.
 */
const INTRO = { key: 'containerOverviewIntroVersion', version: 1 };

function Intro() {
  const { t } = useTranslation();
  // Read once, on mount. A preference that does not turn into a number gives NaN, and NaN >= 1 is
  // false, so the callout shows.
  const [isSeen, setIsSeen] = useState(() => Number(readPreference(INTRO.key)) >= INTRO.version);
  if (isSeen) return null;
  const dismiss = () => {
    // The preference lasts beyond this mount, while the state hides the callout at once.
    writePreference(INTRO.key, INTRO.version);
    setIsSeen(true);
  };
  return (
    <Callout
      icon={LockIcon}
      title={t('notes.overview.banner.title.private')}
      dismissLabel={t('notes.overview.banner.dismiss')}
      onDismiss={dismiss}
    >
      {t('notes.overview.banner.body.private')}
    </Callout>
  );
}

/** A folder's rows are the store's. A space lists all its notes, in folders or not. */
function useContainerNotes(space: SpaceItem, folder: FolderItem | undefined) {
  // One key serves both the rows and the count in the store.
  const key = folder ? folderContainerKey(folder.id) : spaceContainerKey(space.id);
  // Hooks have to run in the same order on each render, so both sources are asked and the choice
  // comes after. With a folder the paged query gets null in place of a filter.
  const ofSpace = usePagedNotes(folder ? null : { spaceId: space.id });
  const page = useNoteStore(({ containers }) => containers[key]);
  const count = useNoteStore(({ counts }) => counts[key]);
  if (!folder) return ofSpace;
  // `items` stays null until the store has a page for the key. `total` prefers the store's count,
  // even when that is 0, and falls back to the rows loaded so far: no count and 20 rows give 20.
  return {
    items: page?.items ?? null,
    total: count ?? page?.items.length ?? 0,
    hasMore: Boolean(page?.nextCursor),
    loadingMore: page?.loadingMore ?? false,
    loadMore: () => loadMoreContainer(key),
  };
}

export function ContainerOverview({ space, folder }: { space: SpaceItem; folder: FolderItem | undefined }) {
  const { t } = useTranslation();
  const [isAdding, setIsAdding] = useState(false);
  const { items, total, ...paging } = useContainerNotes(space, folder);
  // Stays empty on a folder's page, so the fact about the number of folders belongs to a space
  // alone.
  const folders = useFolders().filter(({ space_id }) => !folder && space_id === space.id);
  // One shared folder is enough to make a whole space count as not private. On a space's page the
  // first entry is undefined, hence the `?.`.
  const isPrivate = ![folder, ...folders].some((one) => one?.shared_space_id);
  const { shared: team } = useSyncStatus();
  // False while `items` is still null, so the ask bar already stands there during loading, with no
  // notes yet.
  const isEmpty = items?.length === 0;
  const facts = [
    ...(folders.length > 0 ? [t('notes.overview.meta.folders', { count: folders.length })] : []),
    ...(isEmpty ? [] : [t('notes.spaces.noteCount', { count: total })]),
  ];
  return (
    <ListPage
      icon={folder || !isPrivate ? FolderIcon : LockIcon}
      title={folder ? folderDisplayName(folder, t) : spaceDisplayName(space, t)}
      subtitle={isPrivate ? t('notes.overview.subtitle.private') : folder && sharingText(team?.teamName, t)}
      facts={items ? facts.join(' · ') : ''}
      action={Boolean(items?.length) && <NewNoteButton onClick={createNote} />}
    >
      {isPrivate && <Intro />}
      {!isEmpty && <ContainerAskBar space={space} folder={folder} notes={items ?? []} total={total} />}
      {items && (
        <NoteList
          notes={items}
          paging={paging}
          onOpenNote={({ id }) => setActiveNoteId(id)}
          onNewNote={createNote}
          onAddExisting={folder && (() => setIsAdding(true))}
        />
      )}
      {folder && <AddExistingNotesDialog open={isAdding} onOpenChange={setIsAdding} folder={folder} />}
    </ListPage>
  );
}
