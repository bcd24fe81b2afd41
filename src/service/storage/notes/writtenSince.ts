import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { joinTexts } from '../../../shared/notes/joinTexts.ts';

/** `over` is the text that a new one was written over. What has come into the note since stays there, beside that. */
export function withWrittenSince<Changes extends { content?: string | null }>(
  changes: Changes,
  over: string | undefined,
  note: Pick<NoteItem, 'content'> | null,
): Changes {
  const { content } = changes;
  if (!note || !content || over === undefined) return changes;
  return { ...changes, content: joinTexts(over, content, note.content).text };
}
