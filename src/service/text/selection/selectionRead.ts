import type { PasteTarget } from '../target/pasteTarget.ts';
import type { LettersBesideCaret } from '../watch/focusedField.ts';

/** What is selected in the program in front. */
export type SelectionRead =
  | { status: 'selected'; text: string; target: PasteTarget }
  /** A text that can't be changed there, only asked about. */
  | { status: 'readable'; text: string; target: PasteTarget }
  /** Nothing, or nothing that may be edited. */
  | { status: 'none'; target: PasteTarget }
  /** Nothing, and the field that has the focus takes text. */
  | { status: 'editable'; target: PasteTarget; beside?: LettersBesideCaret }
  | { status: 'unavailable'; code: SelectionProblem }
  /** The user has gone to another program. */
  | { status: 'target_changed' };

export type SelectionProblem =
  | 'target_unavailable'
  | 'activation_failed'
  | 'accessibility_unavailable'
  | 'copy_helper_unavailable'
  | 'copy_failed';

export interface ReadOptions {
  /** macOS only: brings the program to the front first. */
  activate?: boolean;
  /** Also finds out whether a text can be written there. */
  probeEditable?: boolean;
  /** Nothing was selected there when the command was spoken, and now its answer is written. */
  isForAnswer?: boolean;
}

export const unavailable = (code: SelectionProblem): SelectionRead => ({ status: 'unavailable', code });
