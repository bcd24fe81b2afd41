import type { NoteItem } from '../bridge/noteRecords.ts';

/** Uploads count as notes. */
export type NoteKind = 'meeting' | 'note';

type Typed = Pick<NoteItem, 'note_type'> | null | undefined;

const NOTE_LABEL_KEYS = {
  kind: { meeting: 'notes.kind.meeting', note: 'notes.kind.note' },
  titlePlaceholder: { meeting: 'notes.editor.meetingTitle', note: 'notes.editor.noteTitle' },
  couldNotMove: { meeting: 'notes.spaces.couldNotMoveMeeting', note: 'notes.spaces.couldNotMoveNote' },
  delete: { meeting: 'notes.context.deleteMeeting', note: 'notes.context.deleteNote' },
  chatEmptyState: { meeting: 'embeddedChat.emptyStateMeeting', note: 'embeddedChat.emptyState' },
} as const satisfies Record<string, Record<NoteKind, string>>;

export const noteKind = (note: Typed): NoteKind => (note?.note_type === 'meeting' ? 'meeting' : 'note');

/** The key of a text that is worded for meetings and for notes. */
export const noteLabelKey = (label: keyof typeof NOTE_LABEL_KEYS, note: Typed): string =>
  NOTE_LABEL_KEYS[label][noteKind(note)];
