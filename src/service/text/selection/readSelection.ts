import type { PasteTarget } from '../target/pasteTarget.ts';
import { probePlace } from './editablePlace.ts';
import { readLinuxSelection } from './linuxSelection.ts';
import { readMacSelection } from './macSelection.ts';
import type { SelectionNeeds } from './selectionNeeds.ts';
import type { ReadOptions, SelectionRead } from './selectionRead.ts';
import { readWindowsSelection } from './windowsSelection.ts';

/** To be called within a turn of the clipboard, which it may borrow. */
export async function readSelection(
  needs: SelectionNeeds,
  expected: PasteTarget | null,
  options: ReadOptions = {},
): Promise<SelectionRead> {
  if (needs.platform === 'darwin') return readMacSelection(needs, expected, options);
  const readHere = needs.platform === 'linux' ? readLinuxSelection : readWindowsSelection;
  const read = await readHere(needs, expected, options);
  return options.probeEditable ? probePlace(needs, read) : read;
}
