// What the command search lists for a query.
import type { ConversationPreview } from '../../shared/bridge/conversations.ts';
import type { FoundTranscription, TranscriptionItem } from '../../shared/bridge/history.ts';
import type { LabelItem } from '../../shared/bridge/labelRecords.ts';
import type { FolderItem, FoundNoteListItem, NoteItem, SpaceItem } from '../../shared/bridge/noteRecords.ts';
import { withoutMarks } from '../../shared/notes/withoutMarks.ts';
import type { Translate } from '../../shared/translate.ts';
import { matchLabelsForQuery } from '../labels/labelQuery.ts';
import { folderDisplayName, folderMatchesQuery, spaceDisplayName } from '../notes/folderNames.ts';
import { listedName } from '../notes/listedName.ts';
import { containerKeyOf, type NoteContainer } from '../notes/store/containerKeys.ts';

export type FoundNote = NoteItem | FoundNoteListItem;

export type FoundDictation = TranscriptionItem | FoundTranscription;

export type SearchRow = { key: string } & (
  | { kind: 'label'; label: LabelItem }
  | { kind: 'container'; container: NoteContainer; name: string; hint: string }
  | { kind: 'note'; note: FoundNote; name: string; place: string; details: string }
  | { kind: 'transcript'; transcription: FoundDictation }
  | { kind: 'more-transcripts' }
  | { kind: 'conversation'; conversation: ConversationPreview }
);

export interface Places {
  spaces: readonly SpaceItem[];
  folders: readonly FolderItem[];
}

interface SearchFacts extends Places {
  query: string;
  labels: readonly LabelItem[];
  noteRows: readonly SearchRow[];
  transcriptions: readonly FoundDictation[];
  hasMoreTranscriptions: boolean;
}

const MOST_CONTAINERS = 5;
export const SNIPPET_LENGTH = 90;

const beginningOf = (note: FoundNote): string => ('preview' in note ? note.preview : note.content);

/** The passage that was found, else the beginning. */
function snippetOf(note: FoundNote): string {
  const found = 'found' in note && note.found;
  return withoutMarks(found ? found.text : beginningOf(note))
    .replace(/\s*[\r\n]\s*/g, ' · ')
    .slice(0, found ? undefined : SNIPPET_LENGTH);
}

/** Nothing while there is only one. */
function spaceNameOf(spaceId: number, { spaces }: Places, t: Translate): string {
  const space = spaces.length > 1 && spaces.find(({ id }) => id === spaceId);
  return space ? spaceDisplayName(space, t) : '';
}

export function noteRow(note: FoundNote, places: Places, t: Translate): SearchRow {
  const folder = places.folders.find(({ id }) => id === note.folder_id);
  const place = [spaceNameOf(note.space_id, places, t), folder && folderDisplayName(folder, t)]
    .filter(Boolean)
    .join(' / ');
  const name = listedName({ title: note.title, preview: beginningOf(note) }, t);
  return { kind: 'note', key: `n:${note.id}`, note, name, place, details: snippetOf(note) };
}

function containerRows(query: string, places: Places, t: Translate): SearchRow[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return [];
  const row = (container: NoteContainer, name: string, hint = ''): SearchRow => ({
    kind: 'container',
    key: containerKeyOf(container),
    container,
    name,
    hint,
  });
  const spaces = places.spaces
    .filter((space) => spaceDisplayName(space, t).toLowerCase().includes(wanted))
    .map((space) => row({ spaceId: space.id, folderId: null }, spaceDisplayName(space, t)));
  const folders = places.folders
    .filter((folder) => folderMatchesQuery(folder, t, wanted))
    .map((folder) =>
      row(
        { spaceId: folder.space_id, folderId: folder.id },
        folderDisplayName(folder, t),
        spaceNameOf(folder.space_id, places, t),
      ),
    );
  return [...spaces, ...folders].slice(0, MOST_CONTAINERS);
}

function transcriptRows({ transcriptions, hasMoreTranscriptions }: SearchFacts): SearchRow[] {
  const rows = transcriptions
    .filter(({ text }) => text.trim())
    .map((transcription): SearchRow => ({ kind: 'transcript', key: `t:${transcription.id}`, transcription }));
  return hasMoreTranscriptions ? [...rows, { kind: 'more-transcripts', key: 'more' }] : rows;
}

const holdsSome = ([row]: readonly SearchRow[]): boolean =>
  (row?.kind === 'note' && 'holdsAll' in row.note && row.note.holdsAll === false) ||
  (row?.kind === 'transcript' && 'holdsAll' in row.transcription && !row.transcription.holdsAll);

/** In the order in which they are shown and the keys walk through them. What holds all words comes before what holds some. */
export function buildSearchRows(facts: SearchFacts, t: Translate): SearchRow[] {
  const { query, labels, noteRows } = facts;
  const found = [noteRows, transcriptRows(facts)];
  return [
    ...matchLabelsForQuery(labels, query).map(
      (label): SearchRow => ({ kind: 'label', key: `l:${label.id}`, label }),
    ),
    ...containerRows(query, facts, t),
    ...found.toSorted((one, other) => Number(holdsSome(one)) - Number(holdsSome(other))).flat(),
  ];
}
