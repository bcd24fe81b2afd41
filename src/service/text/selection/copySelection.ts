import { randomUUID } from 'node:crypto';
import { delay } from '../../../shared/async/delay.ts';
import type { ClipboardContent } from '../../../shell/index.ts';
import type { DesktopClipboard } from '../clipboard/desktopClipboard.ts';
import { isSameTarget, type PasteTarget } from '../target/pasteTarget.ts';
import { isLineCopy } from './lineCopyEditors.ts';
import { type SelectionRead, unavailable } from './selectionRead.ts';

/** Has the program in front copy. Answers which one that was, or null when it did not work. */
export type CopyStep = () => Promise<PasteTarget | null>;

type SelectionClipboard = Pick<
  DesktopClipboard,
  'save' | 'restore' | 'readText' | 'lendText' | 'isAbandoned' | 'wasCopiedBy'
>;

/** How long a program may take to copy. A command spoken with nothing selected waits for all of it. */
const COPY_MS = 2000;
const POLL_MS = 20;
const GIVE_BACK_ATTEMPTS = 5;

/**
 * Reads what is selected by having it copied, and gives the user his clipboard back. Only a text that was not there
 * before can be the selection.
 */
export async function copySelection(
  clipboard: SelectionClipboard,
  copy: CopyStep,
  expected: PasteTarget | null,
  marker = `__ORVANE_SELECTION_${randomUUID()}__`,
): Promise<SelectionRead> {
  const saved = await clipboard.save().catch(() => null);
  if (!saved) return unavailable('copy_failed');
  const old = [marker, saved.text ?? ''];
  // Where another program keeps the clipboard for itself, what shows up there could be anybody's
  const isMarked = await clipboard.lendText(marker, saved).then(
    () => true,
    () => false,
  );

  const target = isMarked ? await copy() : null;
  const isExpected = target !== null && (expected === null || isSameTarget(target, expected));
  const copied = isExpected ? await awaitNewText(clipboard, old, copy) : null;
  // The user may copy something elsewhere while we wait for a program with nothing selected
  const text = target && copied !== null && (await clipboard.wasCopiedBy(target)) ? copied : null;
  await giveBack(clipboard, saved, text === null ? old : [...old, text]);

  if (target === null) return unavailable('copy_failed');
  if (!isExpected) return { status: 'target_changed' };
  const isCaretOnly = text === null || isLineCopy(text, target, expected ?? target);
  return isCaretOnly ? { status: 'none', target } : { status: 'selected', text, target };
}

/** Unless the user has copied something since. A copy that comes late may take the clipboard in that moment. */
async function giveBack(
  clipboard: SelectionClipboard,
  saved: ClipboardContent,
  lent: readonly string[],
): Promise<void> {
  for (let attempt = 0; attempt < GIVE_BACK_ATTEMPTS; attempt++) {
    const current = await clipboard.readText().catch(() => null);
    if (current !== null && !lent.includes(current) && !(await clipboard.isAbandoned())) return;
    const isBack = await clipboard.restore(saved).then(
      () => true,
      () => false,
    );
    if (isBack) return;
    await delay(POLL_MS);
  }
}

async function awaitNewText(
  clipboard: SelectionClipboard,
  old: readonly string[],
  copyAgain: CopyStep,
): Promise<string | null> {
  let hasCopiedAgain = false;
  for (const end = Date.now() + COPY_MS; Date.now() < end; await delay(POLL_MS)) {
    const copied = await clipboard.readText().catch(() => null);
    if (copied && !old.includes(copied)) return copied;
    if (copied !== '' || hasCopiedAgain || !(await clipboard.isAbandoned())) continue;
    hasCopiedAgain = true;
    await copyAgain();
  }
  return null;
}
