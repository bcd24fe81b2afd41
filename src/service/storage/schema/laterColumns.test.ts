import { expect, it } from 'vitest';
import { readNoteTalk } from '../../insights/readNoteTalk.ts';
import { DatabaseManager } from '../databaseManager.ts';
import { storageTestBed, widenAllTables } from '../testing/storageTestBed.ts';

const bed = storageTestBed();

it('keeps all that it is given where a later version has added a column to each table', async () => {
  // As an earlier version has left it
  bed.database.db?.exec(`
    DROP TRIGGER notes_fts_insert;
    CREATE TRIGGER notes_fts_insert AFTER INSERT ON notes
      BEGIN INSERT OR IGNORE INTO unindexed_texts VALUES ('notes', NEW.id); END`);
  widenAllTables(bed.database);
  bed.database.close();
  bed.database = new DatabaseManager(bed);
  const { database } = bed;
  const { notes, containers, history, conversations, speakers, speakerCorrections, voiceDirectory } =
    database;
  const voice = new Uint8Array(4);

  const folder = containers.createFolder('Work').folder?.id;
  const { id } = notes.saveNote('Plan', 'A whole page', 'meeting', null, null, folder).note;
  notes.updateNote(id, { transcript: '[{"text":"Hello there","speaker":"you"}]' });
  const chat = conversations.createAgentConversation('Chat', id)?.id ?? 0;
  conversations.addAgentMessage(chat, 'user', 'What did we say?');

  const ann = speakers.upsertSpeakerProfile('Ann', 'ann@example.org', voice).id;
  speakers.setSpeakerMapping(id, 'you', ann, 'Ann');
  speakers.saveNoteSpeakerEmbeddings(id, { you: voice });
  speakerCorrections.ruleOut(ann, { note_id: id, speaker_id: 'you', embedding: voice });
  database.speakerNamings.set(id, 'you', {});
  voiceDirectory.writeSplit(['a'], ['b']);
  voiceDirectory.writeSkip([{ key: 'a', noteId: id, speakerId: 'you' }]);
  voiceDirectory.keepGroups('now', [[1]]);

  const dictation = history.saveTranscription('Dictated words').id;
  database.dictionary.setDictionary(['Orvane']);
  database.snippets.setSnippets([{ trigger: 'Sig', replacement: 'Yours' }]);
  database.actions.createAction('Mail', '', 'Write a mail');
  database.calendars.settleEvent({ id: 'event', start_time: '2030-01-01' });
  const label = database.labels.createLabel({ name: 'Sales' }).label?.id ?? 0;
  database.labelLinks.applyLabelToNotes([id], label);
  await readNoteTalk(database, [{ id }]);

  expect(await database.noteSearch.searchNotes('page')).toMatchObject([{ id }]);
  expect(voiceDirectory.readGroups('now')).toEqual([[1]]);
  history.deleteTranscription(dictation);
  database.deletedNotes.purgeDeletedNotes(database.deletedNotes.deleteNotes([id]));
  expect(notes.getNote(id)).toBeNull();
});
