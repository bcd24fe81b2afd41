import type { ClipboardContent, ShellWindow } from '../../../shell/index.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';

/** The user's clipboard, whoever keeps it on his desktop. */
export interface DesktopClipboard {
  readText(): Promise<string>;
  /** On some desktops the page of the window that asked is the last way there. */
  writeText(text: string, sendingWindow?: ShellWindow): Promise<void>;
  /** For a text on its way into another program: clipboard histories leave it out where they can be made to. */
  lendText(text: string, before: ClipboardContent, sendingWindow?: ShellWindow): Promise<void>;
  /**
   * To be called right before the keys, with the program that they are for, where that is known. Whoever has fetched the
   * text until then has only looked at it.
   */
  expectPaste(target: PasteTarget | null): void;
  /**
   * Settles when the program in front has the text, and no longer reads it. False: it has not taken it within the time. Null
   * where nobody can tell: the text then stands there as if copied. `isInsert`: it was Shift+Insert that was pressed.
   */
  untilArrived(limitMs: number, isInsert?: boolean): Promise<boolean | null>;
  /**
   * Whether what was lent still stands there. Otherwise the user has copied something since. With `isBeforeKeys` the answer is
   * yes where a program would have to look, which may take the focus from the one in front.
   */
  isLent(isBeforeKeys?: boolean): Promise<boolean>;
  /** All that stands there, to be put back later. */
  save(): Promise<ClipboardContent>;
  restore(content: ClipboardContent, sendingWindow?: ShellWindow): Promise<void>;
  /**
   * Whether a program has taken the clipboard and left nothing there. An office program does so when it loses and takes it
   * in one moment, and the user has copied nothing then.
   */
  isAbandoned(): Promise<boolean>;
  /** False when another program than this one is known to have copied what stands there now. */
  wasCopiedBy(target: PasteTarget): Promise<boolean>;
  /** Settles when this program has got through the keys pressed before, or after the time. At once but on X11. */
  untilAnswered(target: PasteTarget, limitMs: number): Promise<void>;
  /** X11 only: what is marked in this program, which need not copy it for that. */
  readMarkedIn(target: PasteTarget): Promise<string | null>;
  /** Linux only: the text last marked with the mouse. Null where there is none. */
  readPrimarySelection(): Promise<string | null>;
  /** Linux only. For a text on its way into a program that pastes what is marked. */
  lendPrimarySelection(text: string): Promise<void>;
  /** Linux only. What is marked somewhere may lose its mark. */
  writePrimarySelection(text: string): Promise<void>;
  /** Before the application ends, so that its end takes nothing from the user. */
  handOver(): Promise<void>;
}
