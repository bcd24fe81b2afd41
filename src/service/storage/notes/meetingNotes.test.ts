/*
 * Takes one note through a chain of calls per test, so that each answer depends on the row left by
 * the call before. Raw SQL sets old times or torn text in between, which makes a time that moved
 * or a bad value that came through show.
 */
import { expect, test } from 'vitest';
import { storageTestBed } from '../testing/storageTestBed.ts';

const bed = storageTestBed();

test('the first consent keeps its time, and only "required" makes it stricter', () => {
  const { notes, meetingNotes, containers, db } = bed.database;
  const folderId = containers.createFolder('Work').folder?.id as number;
  const { id } = notes.saveNote('a', '', 'meeting', null, null, folderId).note;
  const mark = (policy?: string) => {
    const { changed, note } = meetingNotes.markNoteConsentAcknowledged(id, { policy });
    return [changed, note?.consent_acknowledged_at, note?.consent_acknowledged_policy];
  };
  expect(mark('anything')).toEqual([true, expect.any(String), 'off']);
  // CURRENT_TIMESTAMP counts whole seconds, so a time written anew by the next marks could look
  // unchanged without this old one.
  db?.exec("UPDATE notes SET consent_acknowledged_at = '2024-01-01 00:00:00'");
  expect(mark('remind')).toEqual([false, '2024-01-01 00:00:00', 'off']);
  expect(mark('required')).toEqual([true, '2024-01-01 00:00:00', 'required']);
  expect(mark('required')).toEqual([false, '2024-01-01 00:00:00', 'required']);

  containers.deleteFolder(folderId);
  expect(meetingNotes.markNoteConsentAcknowledged(id)).toEqual({ success: false, error: 'Note is deleted' });
  expect(meetingNotes.markNoteConsentAcknowledged(99)).toEqual({ success: false, error: 'Note not found' });
});

test('a transcript patch replaces the keys it names, and never counts as an edit', () => {
  const { notes, meetingNotes, db } = bed.database;
  const { note } = notes.saveNote('a', '', 'meeting');
  db?.exec("UPDATE notes SET updated_at = '2000-01-01 00:00:00', transcript_meta = 'torn {'");
  const patched = (patch: unknown) => {
    const answer = meetingNotes.updateNoteTranscriptMeta(note.id, patch);
    return answer.note ? answer.note.transcript_meta : answer.error;
  };
  expect(patched({ pins: [1], insights: { questions: ['a'], chapters: [] } })).toBe(
    '{"pins":[1],"insights":{"questions":["a"],"chapters":[]}}',
  );
  // JSON.parse makes "__proto__" a key of its own, where an object literal would set the prototype
  // and the merge would not see it. The chapters go, as insights is replaced whole.
  expect(patched(JSON.parse('{"pins":null,"insights":{"questions":[]},"__proto__":{"a":1}}'))).toBe(
    '{"insights":{"questions":[]}}',
  );
  // Two bytes a letter make 262,144, the whole limit, and the keys around them exceed it. Counted
  // in characters it would fit.
  expect(patched({ other: 'ü'.repeat(131_072) })).toBe('Transcript metadata is too large');
  expect([patched([1]), patched(null), patched(new Date())]).toEqual(
    Array(3).fill('Patch must be an object'),
  );
  expect(notes.getNote(note.id)?.transcript_meta).toBe('{"insights":{"questions":[]}}');
  // With its last key removed, the column becomes null and not "{}".
  expect(patched({ insights: null })).toBeNull();
  expect(notes.getNote(note.id)?.updated_at).toBe('2000-01-01 00:00:00');
  expect(meetingNotes.updateNoteTranscriptMeta(99, {})).toEqual({ success: false, error: 'Note not found' });
});
