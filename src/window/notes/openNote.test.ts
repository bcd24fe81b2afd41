import { expect, test, vi } from 'vitest';
import { madeNote } from '../../shared/notes/testing/madeNote.ts';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { noteDrafts } from './openNoteDrafts.ts';

const note = madeNote({ id: 1, title: 'Plan', content: 'Saved' });
const service = fakeService({
  getNote: () => note,
  keepNoteTexts: () => ({ success: true, keptId: 2 }),
});

test('what was typed since the last save outlives the note that another device deletes', async () => {
  for (const typed of ['Saved', 'Saved, and more']) {
    noteDrafts.edit(1, 'content', typed);
    service.push('onNoteDeleted', { id: 1 });
  }
  const kept = () => service.calls.filter(([member]) => member === 'keepNoteTexts');
  await vi.waitUntil(() => kept().length > 0);
  expect(kept()).toEqual([['keepNoteTexts', 1, { content: 'Saved, and more' }]]);
});
