import type { LinuxSessionInfo } from '../../shared/linuxSession.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Platform } from '../../shared/platform.ts';
import type { Clipboard, Dialogs } from '../../shell/index.ts';
import { ClipboardManager } from './clipboard/clipboardManager.ts';
import { DesktopClipboard } from './clipboard/desktopClipboard.ts';
import { MediaPlayer } from './media/mediaPlayer.ts';
import { type OutsidePrograms, outsidePrograms } from './outsidePrograms.ts';
import { DesktopPortal } from './paste/desktopPortal.ts';
import { LinuxPaste } from './paste/linuxPaste.ts';
import { LinuxPasteSetup } from './paste/linuxPasteSetup.ts';
import { MacAccessibility } from './paste/macAccessibility.ts';
import { MacPaste } from './paste/macPaste.ts';
import type { PasteKeys } from './paste/pasteRequest.ts';
import { PasteTools } from './paste/pasteTools.ts';
import { WindowsPaste } from './paste/windowsPaste.ts';
import { Ydotool } from './paste/ydotool.ts';
import { readSelection } from './selection/readSelection.ts';
import { SelectionManager } from './selection/selectionManager.ts';
import { findPasteTarget } from './target/findPasteTarget.ts';
import { TextEditMonitor } from './target/textEditMonitor.ts';

export interface TextInsertionNeeds {
  platform: Platform;
  session(): LinuxSessionInfo;
  shell: { clipboard: Clipboard; dialogs: Pick<Dialogs, 'message'> };
  logger: Logger;
  /** macOS only: whether the system lets this application press keys; it may ask the user when `prompt` is true. */
  isAccessibilityTrusted(prompt: boolean): boolean;
  programs?: OutsidePrograms;
}

export type TextInsertion = ReturnType<typeof createTextInsertion>;

/** Builds everything that brings text into other programs. */
export function createTextInsertion(needs: TextInsertionNeeds) {
  const { platform, shell, logger, programs = outsidePrograms() } = needs;
  const common = { ...needs, programs };
  const desktopClipboard = new DesktopClipboard({ ...common, clipboard: shell.clipboard });
  const ydotool = new Ydotool(programs);
  const accessibility = new MacAccessibility({
    programs,
    isTrusted: needs.isAccessibilityTrusted,
  });
  const portal = new DesktopPortal(common);
  const createKeys: Record<Platform, () => PasteKeys> = {
    linux: () => new LinuxPaste({ ...common, ydotool, portal }),
    darwin: () =>
      new MacPaste({ programs, accessibility, writeText: (text) => desktopClipboard.writeText(text) }),
    win32: () => new WindowsPaste(programs),
  };
  const keys = createKeys[platform]();
  const clipboard = new ClipboardManager({ clipboard: desktopClipboard, keys, logger });
  const monitor = new TextEditMonitor(common);
  const findTarget = () => findPasteTarget(common);
  const selectionNeeds = { platform, programs, clipboard: desktopClipboard, monitor, portal, findTarget };
  const selection = new SelectionManager({
    clipboard,
    monitor,
    logger,
    findTarget,
    readSelection: (expected, options) => readSelection(selectionNeeds, expected, options),
  });
  const setup = new LinuxPasteSetup({ ...common, dialogs: shell.dialogs });
  return {
    platform,
    clipboard,
    accessibility,
    monitor,
    selection,
    setup,
    media: new MediaPlayer(common),
    tools: new PasteTools({ ...common, keys, ydotool }),

    /** Remembers the program in front; answers its process on macOS. To be called before a window of ours shows. */
    captureTarget(): Promise<number | null> {
      void selection.captureTarget();
      return monitor.captureTargetPid();
    },

    /** Once the windows stand: gets ready what the first paste needs, and tells the user what is missing for it. */
    async start(): Promise<void> {
      logger.debug('Paste helper', { path: keys.helper }, 'clipboard');
      await selection.captureTarget();
      // Its questions can take many seconds, and nothing else waits for the answers.
      setup.ensureYdotool().catch((error) => {
        logger.warn('ydotool setup error', { error: messageOf(error) }, 'clipboard');
      });
    },

    /** Settles when the user's own clipboard is back, and safe. */
    async stop(): Promise<void> {
      monitor.stopMonitoring();
      await clipboard.idle();
      await desktopClipboard.handOver();
      programs.stop();
    },
  };
}
