import { expect, test, vi } from 'vitest';
import { madeNote } from '../../shared/notes/testing/madeNote.ts';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { noteDrafts } from './openNoteDrafts.ts';

const note = madeNote({ id: 1, title: 'Plan', content: 'Saved' });
const service = fakeService({
  getNote: () => note,
  saveNote: (title, content) => ({ success: true, note: madeNote({ id: 2, title, content }) }),
  deleteNote: (id) => ({ success: true, id }),
});

test('what was typed since the last save outlives the note that another device deletes', async () => {
  for (const typed of ['Saved', 'Saved, and more']) {
    noteDrafts.edit(1, 'content', typed);
    service.push('onNoteDeleted', { id: 1 });
  }
  await vi.waitUntil(() => service.calls.some(([member]) => member === 'deleteNote'));
  expect(service.calls.filter(([member]) => member === 'saveNote' || member === 'deleteNote')).toEqual([
    ['saveNote', 'Plan', 'Saved, and more'],
    ['deleteNote', 2],
  ]);
});
