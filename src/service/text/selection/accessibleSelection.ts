/*
 * Runs a helper program once and turns the line it prints into a SelectionRead, comparing the
 * process id with the expected target before any text is handed out.
 */
import { isSameTarget, type PasteTarget } from '../target/pasteTarget.ts';
import type { SelectionNeeds } from './selectionNeeds.ts';
import { type SelectionRead, unavailable } from './selectionRead.ts';

/** On a busy machine too. */
const ANSWER_MS = 3000;

/** Has the accessibility bus tell the selection, without touching the clipboard. */
export async function readAccessibleSelection(
  { programs }: Pick<SelectionNeeds, 'programs'>,
  expected: PasteTarget,
): Promise<SelectionRead> {
  const helper = programs.helper('linux-fast-paste');
  if (helper === null) return unavailable('copy_helper_unavailable');
  const { code, stdout } = await programs.run(helper, ['--atspi-selection'], { timeoutMs: ANSWER_MS });
  // "ATSPI_SELECTED 42 aGk=" gives the id 42 and the text "hi"; without the third part nothing is
  // selected. Output that has no such line leaves id undefined and counts as unavailable.
  const [, id, encoded] = /^ATSPI_(?:NONE|SELECTED)\s+(\d+)(?:\s+([\w+/=]+))?$/m.exec(stdout) ?? [];
  if (code !== 0 || id === undefined) return unavailable('accessibility_unavailable');
  const target: PasteTarget = { kind: 'atspi-pid', id };
  if (!isSameTarget(target, expected)) return { status: 'target_changed' };
  if (encoded === undefined) return { status: 'none', target };
  return { status: 'selected', text: Buffer.from(encoded, 'base64').toString('utf8'), target };
}
