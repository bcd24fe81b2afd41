import { expect, test, vi } from 'vitest';
import { madeNote } from '../../shared/notes/testing/madeNote.ts';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { noteDrafts } from './openNoteDrafts.ts';
import { getActiveNoteId, setNoteState } from './store/index.ts';

const note = madeNote({ id: 1, title: 'Plan', content: 'Saved' });
const service = fakeService({
  getNote: () => note,
  restoreNote: () => ({ success: true, note }),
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

test('a note that is deleted elsewhere while he writes in it comes back, and its page stays', async () => {
  setNoteState({ activeNoteId: 1, activeNote: note });
  document.body.innerHTML = '<textarea class="note-title"></textarea>';
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  const isOpenAfter = async (event: () => void) => {
    noteDrafts.edit(1, 'title', 'Plan B');
    event();
    service.push('onNoteDeleted', { id: 1 });
    await vi.waitUntil(() => service.calls.some(([member]) => /restoreNote|keepNoteTexts/.test(member)));
    return getActiveNoteId() === 1;
  };
  expect(await isOpenAfter(() => document.querySelector('textarea')?.focus())).toBe(true);
  expect(await isOpenAfter(() => document.querySelector('textarea')?.blur())).toBe(false);
  hasFocus.mockRestore();
});
