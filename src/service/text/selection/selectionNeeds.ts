import type { Platform } from '../../../shared/platform.ts';
import type { DesktopClipboard } from '../clipboard/desktopClipboard.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import type { DesktopPortal } from '../paste/desktopPortal.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';
import type { TextEditMonitor } from '../target/textEditMonitor.ts';

export interface SelectionNeeds {
  platform: Platform;
  programs: OutsidePrograms;
  clipboard: DesktopClipboard;
  monitor: TextEditMonitor;
  portal: Pick<DesktopPortal, 'runPortalPaste' | 'usable'>;
  /** The window in front now. */
  findTarget(): Promise<PasteTarget | null>;
}
