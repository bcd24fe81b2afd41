// What a chat's model is told of the note or the folder that the user asks about.
import type { FolderItem, NoteItem, NoteListItem, SpaceItem } from '../../../shared/bridge/noteRecords.ts';
import { buildMeetingContext, meetingIdentityOf } from '../../../shared/meetings/llmTranscript.ts';
import { localMoment } from '../../../shared/notes/localMoment.ts';
import { quoted, quoteNote } from '../../reasoning/chat/noteData.ts';
import { writtenTextsOf } from '../../reasoning/tools/noteTools.ts';
import { i18n } from '../../settings/index.ts';

export type ChatNote = Pick<
  NoteItem,
  | 'id'
  | 'folder_id'
  | 'note_type'
  | 'title'
  | 'content'
  | 'enhanced_content'
  | 'transcript'
  | 'created_at'
  | 'participants'
>;

export interface ChatContainer {
  space: Pick<SpaceItem, 'id' | 'name'>;
  /** Without one the chat is about the whole space. */
  folder?: Pick<FolderItem, 'id' | 'name'> | undefined;
  /** Those that are loaded, in the order of their list. */
  notes: ReadonlyArray<
    Pick<NoteListItem, 'id' | 'folder_id' | 'note_type' | 'title' | 'created_at' | 'updated_at' | 'preview'>
  >;
  total: number;
}

const MAX_CONTEXT_NOTES = 12;
const NOTE_SNIPPET_LENGTH = 600;
const CONVERSATION_TITLE_MAX = 40;

export function describeNote(note: ChatNote, transcript: string): string {
  const { content, own_notes } = writtenTextsOf(note);
  const people = buildMeetingContext(meetingIdentityOf(note.participants), transcript !== '', i18n.t);
  return [
    `Note ID: ${note.id}`,
    note.folder_id !== null && `Folder ID: ${note.folder_id}`,
    `Title: ${quoted(note.title)}`,
    `Date: ${localMoment(note.created_at, 'day')}`,
    `Content:\n${quoted(content)}`,
    own_notes && `\nThe user's own notes:\n${quoted(own_notes)}`,
    people && `\n${quoted(people)}`,
    transcript && `\nTranscript:\n${quoted(transcript)}`,
  ]
    .filter(Boolean)
    .join('\n');
}

export function describeContainer({ space, folder, notes, total }: ChatContainer): string {
  const place = `${folder ? `the folder "${folder.name}" in ` : ''}the space "${space.name}"`;
  const previews = notes
    .slice(0, MAX_CONTEXT_NOTES)
    .map((note) => quoteNote(note, note.preview?.slice(0, NOTE_SNIPPET_LENGTH) ?? ''));
  return [`The user is viewing ${quoted(place)} (${total} notes).`, ...previews].join('\n\n');
}

export function deriveConversationTitle(question: string, fallback: string): string {
  const words = question.replace(/\s+/g, ' ').trim();
  if (words.length <= CONVERSATION_TITLE_MAX) return words || fallback;
  return `${words.slice(0, CONVERSATION_TITLE_MAX).trimEnd()}…`;
}
