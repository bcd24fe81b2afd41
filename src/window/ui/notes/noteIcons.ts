/*
 * Maps note types and the fixed views to their icons, so that lists and pages show the same sign
 * for the same thing. The `Record` type makes a view without an entry a type error.
 */
import type { NoteType } from '../../../shared/bridge/noteRecords.ts';
import type { FixedNotesView } from '../../notes/store/index.ts';
import { FileAudioIcon, FileTextIcon, type Icon, TrashIcon, UsersIcon } from '../kit/icons/index.ts';

/**
 * Types other than meeting and upload get the plain file icon.
 */
export const noteIconOf = ({ note_type }: { note_type: NoteType }): Icon =>
  note_type === 'meeting' ? UsersIcon : note_type === 'upload' ? FileAudioIcon : FileTextIcon;

/** Each with the key of its name. */
export const FIXED_VIEWS: Readonly<Record<FixedNotesView, { icon: Icon; title: string }>> = {
  meetings: { icon: UsersIcon, title: 'notes.views.meetings' },
  notes: { icon: FileTextIcon, title: 'notes.views.notes' },
  trash: { icon: TrashIcon, title: 'notes.views.trash' },
};
