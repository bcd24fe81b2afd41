import type { Push } from '../core/hub/hub.ts';
import { afterAnswer } from '../storage/afterAnswer.ts';
import type { DatabaseManager } from '../storage/databaseManager.ts';
import type { NoteEffects } from '../storage/notes/noteEffects.ts';
import type { SyncEffects } from './store/syncEffects.ts';

export interface RemoteChangeNeeds {
  database: DatabaseManager;
  effects: NoteEffects;
  labels: { noteChanged(noteId: number): void };
  meetings: { notePulled(noteId: number): void };
  push: Push;
}

/** Answers whether a folder went. */
function followFolders({ folders }: SyncEffects, { database, effects, push }: RemoteChangeNeeds): boolean {
  if (folders.size === 0) return false;
  const gone = [...folders].filter((id) => !database.containers.getLiveFolder(id));
  afterAnswer(() => {
    for (const id of gone) push.broadcastToWindows('onFolderDeleted', { id });
    push.broadcastToWindows('onFoldersChanged');
  });
  effects.tellFiles('write', { folderIds: [...folders] });
  return gone.length > 0;
}

/** Answers whether Recently deleted changed. */
function followNotes(
  { notes, isBulk }: SyncEffects,
  { database, effects, labels, meetings, push }: RemoteChangeNeeds,
): boolean {
  const trashed: number[] = [];
  let touchesTrash = false;
  let hasUntoldNotes = false;
  for (const [id, before] of notes) {
    const note = database.notes.getNote(id);
    if (!note) continue;
    const isLive = note.deleted_at === null;
    if (before === (isLive ? 'live' : 'trashed')) effects.noteUpdated(note);
    else if (isLive && isBulk && before === 'absent') {
      effects.writeCopies(note);
      hasUntoldNotes = true;
    } else if (isLive) effects.noteAdded(note);
    else trashed.push(id);
    if (isLive) labels.noteChanged(id);
    if (isLive && before === 'live') meetings.notePulled(id);
    touchesTrash ||= !isLive || before === 'trashed';
  }
  for (const id of trashed) afterAnswer(() => push.broadcastToWindows('onNoteDeleted', { id }));
  // Thousands of whole notes, sent to every window, would hold up a dictation for seconds.
  if (hasUntoldNotes) afterAnswer(() => push.broadcastToWindows('onManyNotesAdded'));
  effects.dropCopies(trashed);
  return touchesTrash;
}

/** Tells windows, search, files and labels what was pulled, just as they hear of an edit made here. */
export function followRemoteChanges(changes: SyncEffects, needs: RemoteChangeNeeds): void {
  const { database, push } = needs;
  const touchesTrash = [followFolders(changes, needs), followNotes(changes, needs)].includes(true);
  const words = changes.dictionary && database.dictionary.getDictionary();
  const snippets = changes.snippets && database.snippets.getSnippets();
  afterAnswer(() => {
    if (touchesTrash) push.broadcastToWindows('onDeletedNotesChanged');
    if (words) push.broadcastToWindows('onDictionaryUpdated', words);
    if (snippets) push.broadcastToWindows('onSnippetsUpdated', snippets);
  });
}
