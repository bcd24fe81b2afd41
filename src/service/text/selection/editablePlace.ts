import { basename } from 'node:path';
import type { Platform } from '../../../shared/platform.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { lettersBesideCaret, takesQuestion, takesText } from '../clipboard/takesText.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import { HIDDEN_TERMINALS, isTerminalSignature } from '../paste/terminalSignature.ts';
import { type PasteTarget, signatureOf } from '../target/pasteTarget.ts';
import type { TextEditMonitor } from '../target/textEditMonitor.ts';
import type { FocusedPlace } from '../watch/focusedField.ts';
import type { SelectionRead } from './selectionRead.ts';

export interface PlaceNeeds {
  platform: Platform;
  programs: Pick<OutsidePrograms, 'run'>;
  monitor: Pick<TextEditMonitor, 'probeFocused'>;
  ownWindows(): readonly ShellWindow[];
}

const ANSWER_MS = 500;
const NO_FIELD: FocusedPlace = { verdict: 'not_editable' };

/**
 * Whether a text may be pasted there. A copy cannot tell a field from a page that is only read, so the system is asked.
 * Never into a terminal, where each line would run as a command.
 */
export async function probePlace(needs: PlaceNeeds, read: SelectionRead): Promise<SelectionRead> {
  if (read.status !== 'none' && read.status !== 'selected') return read;
  const { target } = read;
  const isShell = await isTerminal(needs.programs, target);
  const { verdict, beside } = isShell ? NO_FIELD : await lookAt(needs, target);
  if (read.status === 'selected') return verdict === 'not_editable' ? { ...read, status: 'readable' } : read;
  // Nobody wants to ask the assistant's answer
  if (verdict !== 'editable' || (await takesQuestion(needs.ownWindows()))) return read;
  return { status: verdict, target, ...(beside && { beside }) };
}

async function lookAt(needs: PlaceNeeds, target: PasteTarget): Promise<FocusedPlace> {
  const windows = needs.ownWindows();
  // Our pages are on no accessibility bus
  if (windows.some(({ destroyed, focused }) => !destroyed && focused))
    return (await takesText(windows))
      ? { verdict: 'editable', beside: await lettersBesideCaret(windows) }
      : NO_FIELD;
  const place = await needs.monitor.probeFocused(target);
  // Other systems say that of each program that shows none of its parts
  const isHidden = place.verdict === 'not_editable' && needs.platform !== 'linux';
  return isHidden ? { ...place, verdict: 'unknown' } : place;
}

export async function isTerminal(programs: PlaceNeeds['programs'], target: PasteTarget): Promise<boolean> {
  const signature = signatureOf(target);
  if (target.kind === 'win-hwnd' && target.isTerminal) return true;
  if (target.kind === 'atspi-pid') return isTerminalProcess(programs, target.id);
  if (target.kind === 'unnamed') return runsHiddenTerminal(programs);
  if (target.kind === 'mac-pid' && signature === '') return isTerminalProcess(programs, String(target.pid));
  return isTerminalSignature(signature);
}

/** One of them may be the program in front that nobody names. */
async function runsHiddenTerminal(programs: PlaceNeeds['programs']): Promise<boolean> {
  const { code, stdout } = await programs.run('ps', ['x', '-o', 'comm='], { timeoutMs: ANSWER_MS });
  return code !== 0 || HIDDEN_TERMINALS.test(stdout);
}

/** Goes by the names of the program and its bundle: other folders of the path hold parts of terminals' names. */
export async function isTerminalProcess(programs: PlaceNeeds['programs'], pid: string): Promise<boolean> {
  const { code, stdout } = await programs.run('ps', ['-p', pid, '-o', 'comm='], { timeoutMs: ANSWER_MS });
  if (code !== 0) return false;
  const path = stdout.trim();
  const bundle = /([^/]*)\.app\//.exec(path)?.[1] ?? '';
  return isTerminalSignature(`${bundle} ${basename(path)}`.trim());
}
