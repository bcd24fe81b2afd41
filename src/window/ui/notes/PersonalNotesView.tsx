/*
 * Lays out the notes: the tree at the side and, next to it, the open note or a list. At the
 * outermost level it decides between these columns and an introduction, from a stored flag, the
 * number of existing notes and whether the user was sent to a certain place. Showing the columns
 * sets the flag and loads the tree, and leaving them flushes the drafts. A request to record is
 * handled at the outermost level too, and waits in the panel's store until its note is the active
 * one.
 */
import { useCallback, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useShallow } from 'zustand/react/shallow';
import { bridge } from '../../bridge/index.ts';
import { inBackground } from '../../inBackground.ts';
import { loadInBackground } from '../../notes/loadInBackground.ts';
import { noteDrafts } from '../../notes/openNoteDrafts.ts';
import { handleMeetingRecordingRequest } from '../../notes/startNoteRecording.ts';
import {
  containerKeyOf,
  loadNoteTree,
  useFolders,
  useLabelPane,
  useNoteStore,
  useSpaces,
} from '../../notes/store/index.ts';
import { useNoteCommands } from '../../notes/useNoteCommands.ts';
import { setMeetingRecordingRequest, usePanelStore } from '../../panel/panelNavigation.ts';
import { useSidePanelLayout } from '../../panel/useSidePanelLayout.ts';
import { readFlag, writePreference } from '../../preferences.ts';
import { classNames } from '../kit/classNames.ts';
import { Button } from '../kit/controls/index.ts';
import { SparklesIcon, WarningIcon } from '../kit/icons/index.ts';
import { lazyPart } from '../kit/lazyPart.tsx';
import { EmptyStateCard } from '../kit/page/index.ts';
import { NoteActionsManagerDialog } from './actions/NoteActionsManagerDialog.tsx';
import { ContainerOverview } from './lists/ContainerOverview.tsx';
import { NoteKindView } from './lists/NoteKindView.tsx';
import { RecentlyDeletedView } from './lists/RecentlyDeletedView.tsx';
import { OpenNotePane } from './OpenNotePane.tsx';
import { NotesTree } from './tree/NotesTree.tsx';

const NotesOnboardingCard = lazyPart(
  () => import('./actions/NotesOnboardingCard.tsx'),
  'NotesOnboardingCard',
);

const LabelPane = lazyPart(() => import('../labels/LabelPane.tsx'), 'LabelPane');

/**
 * Read by `useIsIntroduced` when the view opens and written by `NotesColumns` once it is shown.
 */
const INTRODUCED = 'notesOnboardingComplete';

/**
 * Used for the first load and again by the retry button.
 */
const loadTree = () => loadInBackground(loadNoteTree());

/** Starts the recording that the service has asked for, as soon as its note is open. */
function useMeetingRecordingRequest(): void {
  const request = usePanelStore(({ meetingRecordingRequest }) => meetingRecordingRequest);
  // Null until the requested note is the active one, which keeps the effect waiting. With neither
  // a request nor a note both ids are undefined and equal, and the result is still null.
  const note = useNoteStore(({ activeNote }) => (activeNote?.id === request?.noteId ? activeNote : null));
  useEffect(() => {
    if (!request || !note) return;
    // Taken at once: each change of the note would otherwise start it again
    setMeetingRecordingRequest(null);
    // `request` is the value of this render, so clearing the store above does not take it away
    // from the handler.
    inBackground(
      handleMeetingRecordingRequest(note, request),
      'Failed to handle automatic meeting recording request',
      'notes',
    );
  }, [request, note]);
}

/** What the main pane shows while no note is open. */
function ListPane() {
  const { t } = useTranslation();
  // The selector builds a new object at each call. `useShallow` compares its three fields, without
  // which that object would count as a change each time.
  const { view, context, isLoading } = useNoteStore(
    useShallow((notes) => ({
      view: notes.activeView,
      context: notes.activeContext,
      isLoading: notes.isTreeLoading,
    })),
  );
  const space = useSpaces().find(({ id }) => id === context?.spaceId);
  const folder = useFolders().find(({ id }) => id === context?.folderId);
  const labelPane = useLabelPane();
  // The order decides: a label's pane comes before a view, and a view before a space or folder.
  // Something set further down has no effect while an earlier one is set.
  if (labelPane) return <LabelPane pane={labelPane} />;
  if (view === 'trash') return <RecentlyDeletedView />;
  // The key makes a change of view start afresh instead of carrying over the state of the last
  // one.
  if (view) return <NoteKindView key={view} view={view} />;
  // A context whose space is not in the list falls through to the loading or failure state. The
  // folder may be undefined, and then the space alone is passed on.
  if (context && space)
    return <ContainerOverview key={containerKeyOf(context)} space={space} folder={folder} />;
  // With nothing to show, a running load gives an empty area. Once none is running, this is taken
  // for a failed load and the retry is offered.
  if (isLoading) return <div aria-busy="true" />;
  return (
    <EmptyStateCard icon={WarningIcon} title={t('notes.list.couldNotLoad')} className="h-full border-0">
      <Button size="sm" onClick={loadTree}>
        {t('common.retry')}
      </Button>
    </EmptyStateCard>
  );
}

function NotesColumns() {
  const { t } = useTranslation();
  const commands = useNoteCommands();
  const hasOpenNote = useNoteStore(({ activeNoteId }) => activeNoteId !== null);
  const { isOn: isTreeAway, isTreeAlone } = useSidePanelLayout();
  // Given to the inner box as well. The outer one shrinks to nothing while the inner one keeps its
  // width, so the tree is clipped as it slides away and its rows do not wrap anew.
  const treeWidth = isTreeAlone ? 'w-full' : 'w-52';
  const [isManagingActions, setIsManagingActions] = useState(false);
  const manageActions = useCallback(() => setIsManagingActions(true), []);
  // Runs once for each time the columns are mounted. The cleanup writes out edits that are still
  // drafts when the user leaves the notes.
  useEffect(() => {
    // Whoever has seen the notes needs no introduction in front of them the next time
    writePreference(INTRODUCED, true);
    loadTree();
    return () => void noteDrafts.flush();
  }, []);
  // A tree that is away is `inert`, so the keyboard cannot reach its hidden rows. When the tree
  // stands alone the main pane is only hidden by a class: it stays mounted, and an open note keeps
  // its editor.
  return (
    <div className="flex h-full">
      <div
        inert={isTreeAway}
        className={classNames(
          'flex-none overflow-clip transition-[width] duration-300',
          isTreeAway ? 'w-0' : treeWidth,
        )}
      >
        <div className={classNames('kit-scroll h-full border-border-subtle border-e px-2 py-3', treeWidth)}>
          <button type="button" className="notes-tree-row kit-focusable mb-px" onClick={manageActions}>
            <SparklesIcon size={15} />
            {t('notes.sidebar.actions')}
          </button>
          <NotesTree commands={commands} />
        </div>
      </div>
      <div className={classNames('min-w-0 flex-1', isTreeAlone && 'hidden')}>
        {hasOpenNote ? <OpenNotePane commands={commands} onManageActions={manageActions} /> : <ListPane />}
      </div>
      <NoteActionsManagerDialog open={isManagingActions} onOpenChange={setIsManagingActions} />
    </div>
  );
}

/** Notes can be there before their view is: imported, uploaded or synced. Null until that is known. */
function useIsIntroduced() {
  // A flag that is not set becomes null and not false, because it does not yet prove that there
  // are no notes. A set flag spares the request below.
  const [isIntroduced, setIsIntroduced] = useState<boolean | null>(() => readFlag(INTRODUCED) || null);
  useEffect(() => {
    if (isIntroduced !== null) return;
    // Two meetings and no notes give 2 > 0, so no introduction is shown; zero of both gives false
    // and brings it up. If the counting fails, the user is taken to the notes.
    bridge.getNoteViewCounts().then(
      ({ meetings, notes }) => setIsIntroduced(meetings + notes > 0),
      () => setIsIntroduced(true),
    );
  }, [isIntroduced]);
  return [isIntroduced, setIsIntroduced] as const;
}

/** The notes: their tree, and beside it a note or a list. */
export function PersonalNotesView() {
  const [isIntroduced, setIsIntroduced] = useIsIntroduced();
  // A user who was sent to a note, one that records above all, must not find the introduction in front of it
  const wasSentSomewhere = useNoteStore((notes) =>
    Boolean(notes.activeNoteId ?? notes.activeContext ?? notes.labelPane),
  );
  // Called before either return, so a request is heard whether or not the columns are shown.
  useMeetingRecordingRequest();
  if (isIntroduced || wasSentSomewhere) return <NotesColumns />;
  // Compared with false, since null means that the counts are still awaited and nothing is drawn
  // so as not to flash the introduction. Completing it sets the state, which mounts the columns,
  // and they store the flag.
  return isIntroduced === false && <NotesOnboardingCard onComplete={() => setIsIntroduced(true)} />;
}
