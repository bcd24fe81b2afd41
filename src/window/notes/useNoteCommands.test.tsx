import { act, cleanup, fireEvent, renderHook, screen, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { I18nextProvider } from 'react-i18next';
import { afterEach, expect, it, onTestFinished } from 'vitest';
import type { FolderItem } from '../../shared/bridge/noteRecords.ts';
import { madeNote } from '../../shared/notes/testing/madeNote.ts';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { i18n } from '../settings/index.ts';
import { ToastProvider } from '../ui/kit/toasts/index.ts';
import { setNoteState } from './store/noteState.ts';
import { useNoteCommands } from './useNoteCommands.ts';

afterEach(cleanup);

const Window = ({ children }: { children: ReactNode }) => (
  <I18nextProvider i18n={i18n}>
    <ToastProvider>{children}</ToastProvider>
  </I18nextProvider>
);

it.each([
  ['Undo', ['hold', 'to 2', 'to 1', 'release']],
  ['Ctrl+Z', ['hold', 'to 2', 'to 1', 'release']],
  ['Close', ['hold', 'to 2', 'release']],
])(
  'sends nothing of a note that is moved to a team before its user has answered the notice with "%s"',
  async (answer, order) => {
    const seen: string[] = [];
    const service = fakeService({
      syncHoldNote: (_id, isHeld) => void seen.push(isHeld ? 'hold' : 'release'),
      updateNote: (_id, { folder_id }) => {
        seen.push(`to ${folder_id}`);
        return { success: true };
      },
    });
    onTestFinished(service.stop);
    const folders = [
      { id: 1, name: 'Mine', space_id: 1, shared_space_id: null },
      { id: 2, name: 'Launch', space_id: 1, shared_space_id: 'team' },
    ] as FolderItem[];
    const diary = madeNote({ id: 7, title: 'Diary', folder_id: 1, space_id: 1 });
    setNoteState({ folders, activeNoteId: 7, activeNote: diary });
    const { result } = renderHook(useNoteCommands, { wrapper: Window });
    await act(() => result.current.moveToFolder(7, 2));
    screen.getByText('Others can read this');
    expect(seen).toEqual(['hold', 'to 2']);
    if (answer === 'Ctrl+Z') fireEvent.keyDown(document.body, { key: 'z', ctrlKey: true });
    else fireEvent.click(screen.getByRole('button', { name: answer }));
    await waitFor(() => expect(seen).toEqual(order));
  },
);
