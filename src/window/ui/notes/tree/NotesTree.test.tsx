/*
 * Checks that the tree shows a message when opening a folder in the file manager fails. A fake
 * service answers the bridge and the stores are filled directly, then the test goes the user's
 * way: focus the row, open its context menu, choose the item, wait for the text.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { FolderItem, SpaceItem } from '../../../../shared/bridge/noteRecords.ts';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { setContainerExpanded, setNoteState, spaceContainerKey } from '../../../notes/store/index.ts';
import { useNoteCommands } from '../../../notes/useNoteCommands.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import { ToastProvider } from '../../kit/toasts/index.ts';
import { NotesTree } from './NotesTree.tsx';

/**
 * The commands come from a hook, so they need a component around them, rendered inside the
 * `ToastProvider`.
 */
const Tree = () => <NotesTree commands={useNoteCommands()} />;

test('a folder that cannot be shown among the files says so', async () => {
  // The failure is an ordinary answer with `success: false`, not a rejected promise.
  const service = fakeService({ getLabels: () => [], showFolderInExplorer: () => ({ success: false }) });
  onTestFinished(service.stop);
  // As high as a window, so that the rows are drawn
  for (const height of ['clientHeight', 'offsetHeight'] as const)
    vi.spyOn(HTMLElement.prototype, height, 'get').mockReturnValue(500);
  useSettingsStore.setState({ noteFilesEnabled: true });
  // Only the fields this test needs, hence the casts. `space_id` puts the folder in the space
  // above it.
  setNoteState({
    spaces: [{ id: 1, kind: 'private' } as SpaceItem],
    folders: [{ id: 1, name: 'Trips', space_id: 1 } as FolderItem],
  });
  // Opens that space, under the same key the tree uses for it.
  setContainerExpanded(spaceContainerKey(1), true);
  render(
    <ToastProvider>
      <div className="kit-scroll">
        <Tree />
      </div>
    </ToastProvider>,
  );
  // `getByRole` does not wait, so the row must be there right after the render. The menu and the
  // message come later and are awaited with `findBy`.
  const row = screen.getByRole('treeitem', { name: 'Trips' });
  fireEvent.focus(row);
  fireEvent.contextMenu(row);
  fireEvent.click(await screen.findByRole('menuitem', { name: /^Show in/ }));
  expect(await screen.findByText('Couldn’t open the folder')).toBeTruthy();
});
