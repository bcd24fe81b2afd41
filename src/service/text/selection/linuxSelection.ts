import { marksNothing } from '../clipboard/takesText.ts';
import { ANOTHER_KEY } from '../paste/desktops/keyTools.ts';
import { pressWithHelper } from '../paste/pressWithHelper.ts';
import { canAccessUinput } from '../paste/ydotool.ts';
import { isSameTarget, type PasteTarget } from '../target/pasteTarget.ts';
import { readAccessibleSelection } from './accessibleSelection.ts';
import { type CopyStep, copySelection } from './copySelection.ts';
import { isTerminal } from './editablePlace.ts';
import type { SelectionNeeds } from './selectionNeeds.ts';
import { type ReadOptions, type SelectionRead, unavailable } from './selectionRead.ts';

/** Of a helper that presses the keys, on a busy machine too. */
const HELPER_MS = 5000;
const COPY_BY_WTYPE = ['-M', 'ctrl', '-k', 'Insert', '-m', 'ctrl', ...ANOTHER_KEY];

export async function readLinuxSelection(
  needs: SelectionNeeds,
  expected: PasteTarget | null,
  options: ReadOptions,
): Promise<SelectionRead> {
  const target = await needs.findTarget();
  if (target === null) return unavailable('target_unavailable');
  if (expected && !isSameTarget(target, expected)) return { status: 'target_changed' };
  if (await marksNothing(needs.ownWindows())) return { status: 'none', target };
  if (target.kind === 'atspi-pid') {
    const read = await readAccessibleSelection(needs, target);
    if (read.status !== 'unavailable') return read;
  }
  // Not even a copy is sent there: with nothing selected it may end the running program
  const isKnown = 'windowClass' in target;
  if (await isTerminal(needs.programs, target)) {
    const text = await needs.clipboard.readMarkedIn(target);
    if (text?.trim()) return { status: 'readable', text, target };
    return isKnown ? { status: 'none', target } : unavailable('accessibility_unavailable');
  }
  const read = await copySelection(needs, copyStep(needs, target), target, options);
  // One that nobody names need not show anything: its silence is no fault that stops the command
  return isKnown || read.status !== 'unavailable' ? read : unavailable('accessibility_unavailable');
}

function copyStep({ programs, keyboard }: SelectionNeeds, target: PasteTarget): CopyStep {
  const helper = programs.helper('linux-fast-paste');
  const succeeds = async (program: string, ...args: string[]) =>
    (await programs.run(program, args, { timeoutMs: HELPER_MS })).code === 0;
  const press = async (): Promise<boolean> => {
    // It may be a terminal
    if ('windowClass' in target && target.kind !== 'x11-window' && !target.windowClass) return false;
    const permission = await keyboard.permission();
    if (permission === 'granted') {
      await keyboard.press('copy');
      return true;
    }
    if (target.kind === 'x11-window' && !(await keyboard.isRemembered())) {
      if (helper !== null) {
        const args = ['--copy', '--window', target.id];
        return (await pressWithHelper(programs, helper, args)).code === 0;
      }
      const keys = ['windowactivate', '--sync', target.id, 'key', 'ctrl+Insert'];
      return programs.commandExists('xdotool') && succeeds('xdotool', ...keys);
    }
    if (programs.commandExists('wtype') && (await succeeds('wtype', ...COPY_BY_WTYPE))) return true;
    const mayPress = permission !== 'refused' && canAccessUinput();
    return mayPress && helper !== null && succeeds(helper, '--copy', '--uinput');
  };
  return async () => ((await press().catch(() => false)) ? target : null);
}
