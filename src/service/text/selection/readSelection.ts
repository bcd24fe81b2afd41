import type { Platform } from '../../../shared/platform.ts';
import type { DesktopClipboard } from '../clipboard/desktopClipboard.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import type { DesktopPortal } from '../paste/desktopPortal.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';
import type { TextEditMonitor } from '../target/textEditMonitor.ts';
import { markEditableCaret } from './editableCaret.ts';
import { readLinuxSelection } from './linuxSelection.ts';
import { readMacSelection } from './macSelection.ts';
import type { ReadOptions, SelectionRead } from './selectionRead.ts';
import { readWindowsSelection } from './windowsSelection.ts';

export interface SelectionNeeds {
  platform: Platform;
  programs: OutsidePrograms;
  clipboard: DesktopClipboard;
  monitor: TextEditMonitor;
  portal: Pick<DesktopPortal, 'usable' | 'press'>;
  /** The window in front now. */
  findTarget(): Promise<PasteTarget | null>;
}

/** To be called within a turn of the clipboard, which it may borrow. */
export async function readSelection(
  needs: SelectionNeeds,
  expected: PasteTarget | null,
  options: ReadOptions = {},
): Promise<SelectionRead> {
  if (needs.platform === 'darwin') return readMacSelection(needs, expected, options);
  const readHere = needs.platform === 'linux' ? readLinuxSelection : readWindowsSelection;
  const read = await readHere(needs, expected);
  return options.probeEditable ? markEditableCaret(needs, read) : read;
}
