import { fireEvent, render, screen, waitFor } from '@testing-library/react';
import { expect, it, onTestFinished } from 'vitest';
import type { FolderItem } from '../../../../shared/bridge/noteRecords.ts';
import { toNoteListItem } from '../../../../shared/notes/notePaging.ts';
import { madeNote } from '../../../../shared/notes/testing/madeNote.ts';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { ToastProvider } from '../../kit/toasts/index.ts';
import { AddExistingNotesDialog } from './AddExistingNotesDialog.tsx';

it('offers whatever the search in all notes finds outside the folder', async () => {
  const listed = (id: number, title: string, folder_id: number) =>
    toNoteListItem(madeNote({ id, title, folder_id }));
  const service = fakeService({
    getNotes: () => [listed(1, 'New', 1), listed(2, 'Here already', 7)],
    searchNoteList: () => [listed(3, 'Old, with the words at its end', 1), listed(2, 'Here already', 7)],
  });
  onTestFinished(service.stop);
  const folder = { id: 7, name: 'Trips', space_id: 1 } as FolderItem;
  render(
    <ToastProvider>
      <AddExistingNotesDialog open onOpenChange={() => undefined} folder={folder} />
    </ToastProvider>,
  );
  const offered = () => screen.queryAllByRole('checkbox').map((box) => box.closest('label')?.textContent);
  await waitFor(() => expect(offered()).toEqual(['New']));
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'words' } });
  await waitFor(() => expect(offered()).toEqual(['Old, with the words at its end']));
});
