import { setTimeout as delay, setImmediate as nextTurn } from 'node:timers/promises';
import type { FolderItem } from '../../../shared/bridge/noteRecords.ts';
import { startStorage } from './storageOnDisk.ts';

// Runs as a process of its own, which a test kills. It says what it has stored, and what it is about to purge.

const LONG_TEXT = 'A meeting has a long transcript. '.repeat(2000);

const { database, recordings, trash, call, enableFiles } = startStorage(process.argv[2] ?? '');
await enableFiles();
const tell = (news: { stored: number[] } | { doomed: number[] }) =>
  process.stdout.write(`${JSON.stringify(news)}\n`);

function storeMeeting(folderId: number): number {
  const { notes, conversations } = database;
  const noteId = database.operation('Storing a meeting', () => {
    const { id } = notes.saveNote('Meeting', LONG_TEXT, 'meeting', null, null, folderId).note;
    const chat = conversations.createAgentConversation('Chat', id);
    conversations.addAgentMessage(chat?.id ?? 0, 'user', 'What did we say?');
    database
      .sql("INSERT INTO speaker_mappings (note_id, speaker_id, display_name) VALUES (?, 'you', 'Ann')")
      .run(id);
    return id;
  });
  recordings.save(noteId);
  return noteId;
}

for (let round = 0; ; round++) {
  const { folder } = call('createFolder', `Folder ${process.pid} ${round}`) as { folder: FolderItem };
  const notes = [1, 2, 3, 4].map(() => storeMeeting(folder.id));
  tell({ stored: notes });
  const [first, second, ...last] = notes;
  // Their files may be written by now, or not.
  await delay(Math.random() * 40);

  call('deleteFolder', folder.id);
  await nextTurn();
  call('restoreNote', first);
  call('restoreNote', second);
  call('deleteFolder', folder.id);

  tell({ doomed: last });
  database
    .sql(
      "UPDATE notes SET deleted_at = datetime('now', '-31 days') WHERE id IN (SELECT value FROM json_each(?))",
    )
    .run(JSON.stringify(last));
  trash.purgeExpiredDeletedNotes();
  call('restoreNote', first);
  await nextTurn();
}
