import type { ProgramOutcome } from '../../core/processes/runProgram.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

export type SelectedText =
  | { state: 'selected'; text: string }
  /** `editable`: the focused field has a caret. */
  | { state: 'none'; editable?: true }
  /** The program shows none of its parts. */
  | { state: 'unknown' }
  | { state: 'unavailable' };

const ANSWERS: Readonly<Record<string, SelectedText>> = {
  'EDITABLE_NONE:': { state: 'none', editable: true },
  'NONE:': { state: 'none' },
  'UNKNOWN:': { state: 'unknown' },
};

/** What the helper or the script printed. Null for anything else than an answer. */
export function readSelectedTextAnswer({ stdout }: Pick<ProgramOutcome, 'stdout'>): SelectedText | null {
  const answer = stdout.replace(/\n$/, '');
  const after = (prefix: string) => (answer.startsWith(prefix) ? answer.slice(prefix.length) : null);
  const encoded = after('SELECTED_B64:');
  const text = encoded === null ? after('SELECTED:') : Buffer.from(encoded, 'base64').toString('utf8');
  return text === null ? (ANSWERS[answer] ?? null) : { state: 'selected', text };
}

const readingScript = (pid: number) => `tell application "System Events"
  try
    set focusedField to value of attribute "AXFocusedUIElement" of (first application process whose unix id is ${pid})
    if focusedField is missing value then return "UNAVAILABLE:"
    set selectedText to value of attribute "AXSelectedText" of focusedField
    if selectedText is missing value or selectedText is "" then return "NONE:"
    return "SELECTED:" & selectedText
  on error
    return "UNAVAILABLE:"
  end try
end tell`;

/** The system's own way, which knows nothing of carets. */
export async function readSelectedTextByScript(
  programs: Pick<OutsidePrograms, 'run'>,
  pid: number,
  timeoutMs: number,
): Promise<SelectedText> {
  const outcome = await programs.run('osascript', ['-e', readingScript(pid)], { timeoutMs });
  return (outcome.code === 0 && readSelectedTextAnswer(outcome)) || { state: 'unavailable' };
}
