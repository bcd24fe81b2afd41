import { create } from 'zustand';
import type {
  FolderItem,
  NoteCursor,
  NoteItem,
  NoteListItem,
  NoteViewCounts,
  SpaceItem,
} from '../../../shared/bridge/noteRecords.ts';
import { toNoteListItem } from '../../../shared/notes/notePaging.ts';
import { readPreference, writePreference } from '../../preferences.ts';
import type { ContainerKey, NoteContainer } from './containerKeys.ts';

export type FixedNotesView = 'meetings' | 'notes' | 'trash';

/** Open in place of a note that the database does not take yet. */
export const UNSAVED_NOTE_ID = 0;

/** A review without a label is that of all labels. */
export type LabelPane = { kind: 'label'; labelId: number } | { kind: 'review'; labelId: number | null };

/** What is loaded of one container. */
export interface ContainerPage {
  items: NoteListItem[];
  nextCursor: NoteCursor | null;
  loadingMore: boolean;
}

export interface NoteState {
  spaces: SpaceItem[];
  folders: FolderItem[];
  /** How many notes each container holds, loaded or not. */
  counts: Partial<Record<ContainerKey, number>>;
  /** A container is here once its first page has come. */
  containers: Partial<Record<ContainerKey, ContainerPage>>;
  expandedContainers: ReadonlySet<ContainerKey>;
  activeContext: NoteContainer | null;
  activeNoteId: number | null;
  /** The whole row of the selected note, once it has come. */
  activeNote: NoteItem | null;
  /** Shown in place of a container, as the label pane is. */
  activeView: FixedNotesView | null;
  labelPane: LabelPane | null;
  isTreeLoading: boolean;
  viewCounts: NoteViewCounts;
  /** Rises whenever the counts were read anew. */
  viewsVersion: number;
}

const EXPANDED = 'notesTree.expanded';
const NO_NOTES: NoteListItem[] = [];

function readExpanded(): ReadonlySet<ContainerKey> {
  try {
    return new Set(JSON.parse(readPreference(EXPANDED) ?? '[]'));
  } catch {
    return new Set();
  }
}

/** The one source of truth for what the window shows of the notes. */
export const useNoteStore = create<NoteState>()(() => ({
  spaces: [],
  folders: [],
  counts: {},
  containers: {},
  expandedContainers: readExpanded(),
  activeContext: null,
  activeNoteId: null,
  activeNote: null,
  activeView: null,
  labelPane: null,
  isTreeLoading: true,
  viewCounts: { meetings: 0, notes: 0, deleted: 0 },
  viewsVersion: 0,
}));

useNoteStore.subscribe(({ expandedContainers }, before) => {
  if (expandedContainers === before.expandedContainers) return;
  writePreference(EXPANDED, JSON.stringify([...expandedContainers]));
});

export const { getState: getNoteState, setState: setNoteState } = useNoteStore;

/** Never the row of the note before under the id of the next. */
const selectActiveNote = ({ activeNote, activeNoteId }: NoteState): NoteItem | null =>
  activeNote?.id === activeNoteId ? activeNote : null;

export const getContainerNotes = (key: ContainerKey): NoteListItem[] =>
  getNoteState().containers[key]?.items ?? NO_NOTES;

export const loadedContainers = () =>
  Object.entries(getNoteState().containers) as Array<[ContainerKey, ContainerPage]>;

export function findLoadedNote(id: number): NoteListItem | null {
  const row = loadedContainers()
    .flatMap(([, { items }]) => items)
    .find((note) => note.id === id);
  const { activeNote } = getNoteState();
  return row ?? (activeNote?.id === id ? toNoteListItem(activeNote) : null);
}

export const useSpaces = () => useNoteStore(({ spaces }) => spaces);
export const useFolders = () => useNoteStore(({ folders }) => folders);
export const useActiveNote = () => useNoteStore(selectActiveNote);
export const useLabelPane = () => useNoteStore(({ labelPane }) => labelPane);
export const useViewsVersion = () => useNoteStore(({ viewsVersion }) => viewsVersion);
