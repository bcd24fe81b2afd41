/*
 * Lists the notes of one kind, taken from all folders, as either the meetings view or the notes
 * view. `KINDS` turns the view into the filter for the paged query and into the text keys, while
 * icon and title come from `FIXED_VIEWS`. The query's rows go to `NoteList`, and the rest of its
 * answer goes along as paging.
 */
import { useTranslation } from 'react-i18next';
import { createNote } from '../../../notes/createNote.ts';
import { openNoteInTree } from '../../../notes/store/index.ts';
import { usePagedNotes } from '../../../notes/usePagedNotes.ts';
import { FIXED_VIEWS } from '../noteIcons.ts';
import { ListPage, NewNoteButton } from './ListPage.tsx';
import { NoteList } from './NoteList.tsx';

/**
 * `as const` keeps `kind` a literal type instead of a string. The keys must also be keys of
 * `FIXED_VIEWS`, which is read with the same `view`.
 */
const KINDS = {
  meetings: {
    kind: 'meeting',
    subtitle: 'notes.views.meetingsSubtitle',
    count: 'notes.views.meetingCount',
    empty: 'notes.views.meetingsEmpty',
  },
  notes: {
    kind: 'note',
    subtitle: 'notes.views.notesSubtitle',
    count: 'notes.spaces.noteCount',
    empty: 'notes.views.notesEmpty',
  },
} as const;

/** Every meeting, or every other note, whatever folder it is in. */
export function NoteKindView({ view }: { view: keyof typeof KINDS }) {
  const { t } = useTranslation();
  const { kind, subtitle, count, empty } = KINDS[view];
  const { items, total, ...paging } = usePagedNotes({ kind });
  // Undefined for meetings, which takes away both the header's button and the one in the empty
  // list.
  const onNewNote = view === 'notes' ? createNote : undefined;
  // The header's button needs at least one row. An empty list brings its own, so the two do not
  // stand there together.
  return (
    <ListPage
      icon={FIXED_VIEWS[view].icon}
      title={t(FIXED_VIEWS[view].title)}
      subtitle={t(subtitle)}
      facts={items ? t(count, { count: total }) : ''}
      action={onNewNote && Boolean(items?.length) && <NewNoteButton onClick={onNewNote} />}
    >
      {items && (
        <NoteList
          notes={items}
          paging={paging}
          emptyLabel={t(empty)}
          onOpenNote={openNoteInTree}
          onNewNote={onNewNote}
        />
      )}
    </ListPage>
  );
}
