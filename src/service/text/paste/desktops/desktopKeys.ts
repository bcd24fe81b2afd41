import type { LinuxPasteTarget, PasteChord } from '../linuxPasteTarget.ts';

/** One way to press the keys on which the program in front pastes. */
export interface PasteWay {
  /** `xtest`, `portal`, … */
  method: string;
  /** On all but Ctrl+V a terminal pastes what was last marked with the mouse. */
  chord: PasteChord;
  /**
   * `afterQuestion` is called before the keys, where the user was asked about them first. Where they may be others than
   * the chord's, it answers `insert` for Shift+Insert.
   */
  press(afterQuestion: () => Promise<void>): Promise<unknown>;
  /** How long the program in front settles before. */
  settleMs?: number;
  /** Named to the user when every way has failed: a program that he can install. */
  tool?: string;
  /** It types the text itself, so that no program fetches it. */
  types?: true;
}

/** What the user can do when no way has worked, by its name among the translations of `pasteFailure`. */
export type PasteAdvice = 'x11' | 'wayland' | 'needsWtype' | 'notAllowed' | 'linux';

/** How one Linux desktop has the window in front paste. */
export interface DesktopKeys {
  findTarget(): Promise<LinuxPasteTarget>;
  /** The best first. What comes later is decided when the earlier ones have failed. */
  ways(target: LinuxPasteTarget, text: string): AsyncGenerator<PasteWay>;
  advise(): PasteAdvice | Promise<PasteAdvice>;
  /** How long the program in front may take to read the clipboard. */
  readonly restoreAfterMs: number;
}
