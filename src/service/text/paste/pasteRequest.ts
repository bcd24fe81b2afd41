import type { HowHeard } from '../../../shared/speech/howHeard.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';

export interface PasteOptions {
  /** Puts the old clipboard back afterwards. On unless it is exactly false. */
  restoreClipboard?: boolean;
  /** Where the system forbids us to press keys, the text may stay on the clipboard instead. */
  allowClipboardFallback?: boolean;
  /** The text was transcribed live, so the program in front has settled by now. */
  fromStreaming?: boolean;
  /** How the words of a dictation were heard. */
  heard?: HowHeard | null;
  /** The window that asked. The text is never for it. On some desktops its page is the last way to the clipboard. */
  sendingWindow?: ShellWindow;
  /** Windows only: the handle of the window to bring back before the keys are pressed. */
  targetWindow?: string | null;
  /** What no program takes is shown elsewhere, and so is not left on the clipboard. */
  hasOtherPlace?: boolean;
}

export interface PasteRequest extends PasteOptions {
  text: string;
  /** Settles when the text is on the clipboard. Until then there is time to look around. */
  lent: Promise<void>;
  /** After a question to the user, who may have copied something before he answered. */
  lendAgain(): Promise<void>;
  /**
   * To be awaited right before any key, with the program that it is for, where that is known. Pressed while the user holds
   * his hotkey, keys would go wrong, and could end what he dictates meanwhile. And a program that learns of them and of the
   * text in one moment may paste nothing, or what stood there before. What it needs to settle passes before the last look
   * at the hotkey, not after it.
   */
  untilReady(settleMs?: number, target?: PasteTarget | null): Promise<void>;
  /**
   * Linux only: puts the text also where terminals look for it, in place of what was last marked with the mouse. Any
   * other program would lose its selection, which the text is to replace.
   */
  lendPrimarySelection(): Promise<void>;
}

export interface PressedKeys {
  /** What pressed them: `xtest`, `sendinput`, … */
  method: string;
  /** How long the program in front may take to read the clipboard. */
  restoreAfterMs: number;
  /** They were the text itself, so that no program fetches it. */
  isTyped?: boolean;
  /** They were Shift+Insert. On Ctrl+V a browser looks at the text before it knows whether its page takes any. */
  isInsert?: boolean;
}

/** One platform's way to make the program in front paste. */
export interface PasteKeys {
  /** The program that comes with the application for this, where it is there and works. */
  readonly helper: string | null;
  /** Null when the system forbids it and the text may stay on the clipboard. Fails with a message for the user. */
  press(request: PasteRequest): Promise<PressedKeys | null>;
}

export interface PasteResult {
  /** False when the text only stands on the clipboard. Null where nobody can tell: there it stays as well. */
  pasted: boolean | null;
  method: string | null;
  /** Settles when the old clipboard is back, or when it is no longer wanted. */
  restoreComplete: Promise<void>;
}
