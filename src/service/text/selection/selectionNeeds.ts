import type { Platform } from '../../../shared/platform.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import type { ClipboardManager } from '../clipboard/clipboardManager.ts';
import type { DesktopClipboard } from '../clipboard/desktopClipboard.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import type { LentKeyboard } from '../remoteKeyboard/remoteKeyboard.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';
import type { TextEditMonitor } from '../target/textEditMonitor.ts';

export interface SelectionNeeds extends Pick<ClipboardManager, 'forgetSoon'> {
  platform: Platform;
  programs: OutsidePrograms;
  clipboard: DesktopClipboard;
  monitor: TextEditMonitor;
  keyboard: LentKeyboard;
  /** Every window of the application. */
  ownWindows(): readonly ShellWindow[];
  /** The window in front now. */
  findTarget(): Promise<PasteTarget | null>;
}
