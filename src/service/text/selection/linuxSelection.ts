import { pressWithHelper } from '../paste/pressWithHelper.ts';
import { isTerminalSignature } from '../paste/terminalSignature.ts';
import { canAccessUinput } from '../paste/ydotool.ts';
import { isSameTarget, type PasteTarget, signatureOf } from '../target/pasteTarget.ts';
import { readAccessibleSelection } from './accessibleSelection.ts';
import { type CopyStep, copySelection } from './copySelection.ts';
import type { SelectionNeeds } from './selectionNeeds.ts';
import { type SelectionRead, unavailable } from './selectionRead.ts';

/** Of a helper that presses the keys, on a busy machine too. */
const HELPER_MS = 3000;
/** So long the copy waits for the hotkey to be let go. */
const LONGEST_HOLD_MS = 1200;

export async function readLinuxSelection(
  needs: SelectionNeeds,
  expected: PasteTarget | null,
): Promise<SelectionRead> {
  const target = await needs.findTarget();
  if (target === null) return unavailable('target_unavailable');
  if (expected && !isSameTarget(target, expected)) return { status: 'target_changed' };
  if (target.kind === 'atspi-pid') return readAccessibleSelection(needs, target);
  // Not even a copy is sent there: with nothing selected it may end the running program
  if (isTerminalSignature(signatureOf(target))) return { status: 'none', target };
  return copySelection(needs.clipboard, copyStep(needs, target), target);
}

function copyStep({ programs, keyboard }: SelectionNeeds, target: PasteTarget): CopyStep {
  const helper = programs.helper('linux-fast-paste');
  const succeeds = async (program: string, ...args: string[]) =>
    (await programs.run(program, args, { timeoutMs: HELPER_MS })).code === 0;
  const press = async (): Promise<boolean> => {
    // It may be a terminal
    if (target.kind !== 'x11-window' && signatureOf(target) === '') return false;
    const permission = await keyboard.permission();
    if (permission === 'granted') {
      await keyboard.press('copy');
      return true;
    }
    if (target.kind === 'x11-window' && !(await keyboard.isRemembered())) {
      if (helper !== null) {
        const args = ['--copy', '--window', target.id];
        const patience = { timeoutMs: HELPER_MS, longestHoldMs: LONGEST_HOLD_MS };
        return (await pressWithHelper(programs, helper, args, patience)).code === 0;
      }
      const keys = ['windowactivate', '--sync', target.id, 'key', 'ctrl+Insert'];
      return programs.commandExists('xdotool') && succeeds('xdotool', ...keys);
    }
    const mayPress = permission !== 'refused' && canAccessUinput();
    return mayPress && helper !== null && succeeds(helper, '--copy', '--uinput');
  };
  return async () => ((await press().catch(() => false)) ? target : null);
}
