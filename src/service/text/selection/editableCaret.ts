import { basename } from 'node:path';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import { isTerminalSignature } from '../paste/terminalSignature.ts';
import { type PasteTarget, signatureOf } from '../target/pasteTarget.ts';
import type { TextEditMonitor } from '../target/textEditMonitor.ts';
import type { SelectionRead } from './selectionRead.ts';

export interface CaretNeeds {
  programs: Pick<OutsidePrograms, 'run'>;
  monitor: Pick<TextEditMonitor, 'isFocusedEditable'>;
}

const ANSWER_MS = 500;

/**
 * Whether a text may be pasted where nothing is selected. An empty copy cannot tell a caret from a page without a
 * field, so the system is asked. Never into a terminal, where each line would run as a command.
 */
export async function markEditableCaret(needs: CaretNeeds, read: SelectionRead): Promise<SelectionRead> {
  if (read.status !== 'none') return read;
  const { target } = read;
  if (await isTerminal(needs.programs, target)) return read;
  const verdict = await needs.monitor.isFocusedEditable(target);
  return verdict === 'editable' ? { status: 'editable', target } : read;
}

export async function isTerminal(programs: CaretNeeds['programs'], target: PasteTarget): Promise<boolean> {
  const signature = signatureOf(target);
  if (target.kind === 'win-hwnd' && target.isTerminal) return true;
  if (target.kind === 'atspi-pid') return isTerminalProcess(programs, target.id);
  if (target.kind === 'unnamed') return runsHiddenTerminal(programs);
  if (target.kind === 'mac-pid' && signature === '') return isTerminalProcess(programs, String(target.pid));
  return isTerminalSignature(signature);
}

/** By the names of their processes, those that are never on the accessibility bus. */
const HIDDEN_TERMINALS =
  /^(alacritty|contour|foot|footclient|kitty|konsole|qterminal|rio|wezterm-gui|yakuake)$/m;

/** One of them may be the program in front that nobody names. */
async function runsHiddenTerminal(programs: CaretNeeds['programs']): Promise<boolean> {
  const { code, stdout } = await programs.run('ps', ['x', '-o', 'comm='], { timeoutMs: ANSWER_MS });
  return code !== 0 || HIDDEN_TERMINALS.test(stdout);
}

/** Goes by the names of the program and its bundle: other folders of the path hold parts of terminals' names. */
export async function isTerminalProcess(programs: CaretNeeds['programs'], pid: string): Promise<boolean> {
  const { code, stdout } = await programs.run('ps', ['-p', pid, '-o', 'comm='], { timeoutMs: ANSWER_MS });
  if (code !== 0) return false;
  const path = stdout.trim();
  const bundle = /([^/]*)\.app\//.exec(path)?.[1] ?? '';
  return isTerminalSignature(`${bundle} ${basename(path)}`.trim());
}
