/*
 * Takes back what a tool call replaced, be it a note's title, folder and texts or a set of
 * snippets. The `lost` key tells the two kinds of record apart. Either way the present state is
 * read first, and a title, folder or snippet is reverted only while it still equals what the tool
 * wrote.
 */
import type { Snippet } from '../../../shared/bridge/dictionary.ts';
import type { Bridge } from '../../../shared/bridge/index.ts';
import type { NoteUpdates } from '../../../shared/bridge/noteRecords.ts';
import { type TextsBack, takeBackTexts } from '../../notes/textsBack.ts';
import type { SettingsState } from '../../settings/index.ts';

type Placed = Pick<NoteUpdates, 'title' | 'folder_id'>;

/** What a tool has replaced. It is stored with its chat, so much may have changed since. */
export type ToolUndo =
  | { noteId: number; keptId?: number; before: Placed; after: Placed }
  | { lost: Snippet[]; written: Snippet[] };

export interface ToolUndoNeeds {
  bridge: Pick<Bridge, 'getNote' | 'updateNote' | 'takeBackNoteTexts'>;
  getVocabulary(): Pick<SettingsState, 'snippets' | 'setSnippets'>;
}

const isSame = (one: Snippet) => (other: Snippet) =>
  one.trigger === other.trigger && one.replacement === other.replacement;

/** Answers whether all of it is back. What the user has changed himself since stays. */
export async function undoToolUse(undo: ToolUndo, needs: ToolUndoNeeds): Promise<TextsBack> {
  if ('lost' in undo) {
    const { snippets, setSnippets } = needs.getVocabulary();
    // A snippet goes only if trigger and replacement both match. With a→1 lost and a→2 written, a
    // present a→3 stays, and its trigger then keeps a→1 from coming back.
    const stay = snippets.filter((snippet) => !undo.written.some(isSame(snippet)));
    const isTaken = ({ trigger }: Snippet) => stay.some((snippet) => snippet.trigger === trigger);
    setSnippets([...stay, ...undo.lost.filter((snippet) => !isTaken(snippet))]);
    return true;
  }
  const { noteId, keptId, before, after } = undo;
  const back = !keptId || (await takeBackTexts(needs.bridge, keptId));
  const note = await needs.bridge.getNote(noteId);
  if (!note || note.deleted_at) return false;
  const changes: Placed = {
    ...(after.title !== undefined && note.title === after.title && { title: before.title }),
    ...(after.folder_id !== undefined &&
      note.folder_id === after.folder_id && { folder_id: before.folder_id }),
  };
  // Nothing left to revert in the note itself, so the answer rests on the texts alone.
  if (Object.keys(changes).length === 0) return back;
  return (await needs.bridge.updateNote(noteId, changes)).success && back;
}
