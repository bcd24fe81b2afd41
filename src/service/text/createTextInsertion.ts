/*
 * Builds the one set of parts that paste, read the selection and watch edits, and joins them by
 * hand. The platform and the session pick the paste keys and the desktop clipboard, and that
 * clipboard, the keyboard and `programs` are shared by nearly all that follows. Callers use the
 * returned parts directly; the four methods at the end cover what needs several of them in a set
 * order. `captureTarget` goes before a window shows, `start` once at the beginning, and `stop`
 * takes things down so that the clipboard is dealt with before the programs end.
 */
import type { LinuxSessionInfo } from '../../shared/linuxSession.ts';
import type { Logger } from '../../shared/logger.ts';
import type { Platform } from '../../shared/platform.ts';
import type { Clipboard, ShellWindow } from '../../shell/index.ts';
import { ClipboardManager } from './clipboard/clipboardManager.ts';
import { openDesktopClipboard } from './clipboard/openDesktopClipboard.ts';
import { markedInNote, rewriteInNote } from './clipboard/takesText.ts';
import { textDesktopOf } from './linuxDesktop.ts';
import { MediaPlayer } from './media/mediaPlayer.ts';
import { type OutsidePrograms, outsidePrograms } from './outsidePrograms.ts';
import { openDesktopKeys } from './paste/desktops/openDesktopKeys.ts';
import { LinuxPaste } from './paste/linuxPaste.ts';
import { LinuxPasteSetup } from './paste/linuxPasteSetup.ts';
import { MacAccessibility } from './paste/macAccessibility.ts';
import { MacPaste } from './paste/macPaste.ts';
import type { PasteKeys } from './paste/pasteRequest.ts';
import { PasteTools } from './paste/pasteTools.ts';
import { WindowsPaste } from './paste/windowsPaste.ts';
import { Ydotool } from './paste/ydotool.ts';
import { RemoteKeyboard } from './remoteKeyboard/remoteKeyboard.ts';
import { readSelection } from './selection/readSelection.ts';
import { SelectionManager } from './selection/selectionManager.ts';
import { findPasteTarget } from './target/findPasteTarget.ts';
import { leaveNotifications } from './target/leaveNotifications.ts';
import { TextEditMonitor } from './target/textEditMonitor.ts';

export interface TextInsertionNeeds {
  platform: Platform;
  session(): LinuxSessionInfo;
  shell: { clipboard: Clipboard };
  logger: Logger;
  /** macOS only: whether the system lets this application press keys; it may ask the user when `prompt` is true. */
  isAccessibilityTrusted(prompt: boolean): boolean;
  isScreenLocked(): boolean;
  isHotkeyHeld(): boolean;
  ownWindows(): readonly ShellWindow[];
  programs?: OutsidePrograms;
}

export type TextInsertion = ReturnType<typeof createTextInsertion>;

/** Builds everything that brings text into other programs. */
export function createTextInsertion(needs: TextInsertionNeeds) {
  // The default is made once here and handed on through `common`, so that every part runs its
  // programs through the same object. `stop` ends that object, also when the caller passed it in.
  const { platform, shell, logger, programs = outsidePrograms() } = needs;
  const common = { ...needs, programs };
  const session = needs.session();
  // Read once: the desktop stays as it was at this moment for the keys, the keyboard and
  // `leaveNotifications`. Null on the other platforms.
  const desktop = platform === 'linux' ? textDesktopOf(session) : null;
  // Has to stand before the keys, the manager and the selection, which all go through it and not
  // through `shell.clipboard`.
  const desktopClipboard = openDesktopClipboard(session, { platform, programs, clipboard: shell.clipboard });
  const ydotool = new Ydotool(programs);
  const accessibility = new MacAccessibility({
    programs,
    isTrusted: needs.isAccessibilityTrusted,
  });
  const keyboard = new RemoteKeyboard({ desktop, logger, programs });
  // Functions rather than finished objects, so that only the keys of this platform are built. The
  // `Record` makes a platform without an entry a type error.
  const createKeys: Record<Platform, () => PasteKeys> = {
    linux: () => {
      const parts = { programs, ydotool, logger };
      // This runs on Linux alone, so a null here can only come from `textDesktopOf`; the keys are
      // then opened as for 'x11'.
      return new LinuxPaste({ ...parts, desktop: openDesktopKeys(desktop ?? 'x11', { ...parts, keyboard }) });
    },
    darwin: () =>
      new MacPaste({ programs, accessibility, writeText: (text) => desktopClipboard.writeText(text) }),
    win32: () => new WindowsPaste(programs),
  };
  const keys = createKeys[platform]();
  // `clipboard` comes after the spread on purpose: it replaces any of that name, and the order
  // must stay.
  const clipboard = new ClipboardManager({ ...needs, clipboard: desktopClipboard, keys });
  const monitor = new TextEditMonitor(common);
  const findTarget = () => findPasteTarget(common);
  // Bound because it is passed on as a bare function and would otherwise lose its `this`.
  const forgetSoon = clipboard.forgetSoon.bind(clipboard);
  const selectionNeeds = {
    ...common,
    clipboard: desktopClipboard,
    forgetSoon,
    monitor,
    keyboard,
    findTarget,
  };
  const selection = new SelectionManager({
    clipboard,
    monitor,
    logger,
    findTarget,
    // The windows are asked for at each call, so that notes opened or closed since are taken into
    // account.
    markedInNote: () => markedInNote(needs.ownWindows()),
    rewriteInNote: (marked, markdown) => rewriteInNote(needs.ownWindows(), marked, markdown),
    readSelection: (expected, options) => readSelection(selectionNeeds, expected, options),
  });
  const setup = new LinuxPasteSetup(common);
  return {
    platform,
    clipboard,
    accessibility,
    monitor,
    selection,
    setup,
    keyboard,
    media: new MediaPlayer(common),
    tools: new PasteTools({ ...common, keys, ydotool, keyboard }),

    /** Remembers the program in front; answers its process on macOS. To be called before a window of ours shows. */
    captureTarget(): Promise<number | null> {
      // Not awaited: both captures begin at once, while the other program is still in front, and
      // the caller waits only for the process number.
      void selection.captureTarget();
      return monitor.captureTargetPid();
    },

    /** Has the program in front get the keys again after a notification was answered. */
    async leaveNotifications(): Promise<void> {
      // On every other desktop this settles without doing anything.
      if (desktop === 'gnome') await leaveNotifications({ programs, keyboard });
    },

    /** Once the windows stand: gets ready what the first paste needs. */
    async start(): Promise<void> {
      logger.debug('Paste helper', { path: keys.helper }, 'clipboard');
      await selection.captureTarget();
      // It can take many seconds, and nothing else waits for it
      void setup.startDaemon();
    },

    /** Settles when the user's own clipboard is back, and safe. */
    async stop(): Promise<void> {
      // The order matters. No new edits are reported first, then running clipboard work is waited
      // for. A failure to forget the secret is swallowed so that the clipboard is still handed
      // over, and the programs go last because the clipboard was built to use them.
      monitor.stopMonitoring();
      await clipboard.idle();
      await clipboard.forgetSecret().catch(() => undefined);
      await desktopClipboard.handOver();
      keyboard.stop();
      programs.stop();
    },
  };
}
