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
  'save' | 'restore' | 'readClipboardTextAll' | 'writeClipboardTextAll' | 'wasCopiedBy'
>;

/** How long a program may take to copy. A command spoken with nothing selected waits for all of it. */
const COPY_MS = 1200;
const POLL_MS = 20;

/**
 * Reads what is selected by having it copied, and gives the user his clipboard back. Only a text that was on none of
 * the clipboards before can be the selection.
 */
export async function copySelection(
  clipboard: SelectionClipboard,
  copy: CopyStep,
  expected: PasteTarget | null,
): Promise<SelectionRead> {
  const saved = await clipboard.save().catch(() => null);
  if (!saved) return unavailable('copy_failed');
  const marker = `__ORVANE_SELECTION_${randomUUID()}__`;
  const old = new Set([marker, ...(await clipboard.readClipboardTextAll())]);
  // Where another program keeps the clipboard for itself, what shows up there could be anybody's
  const isMarked = await clipboard.writeClipboardTextAll(marker).then(
    () => true,
    () => false,
  );
  // The marker does not reach every clipboard of every desktop
  for (const text of await clipboard.readClipboardTextAll()) old.add(text);

  const target = isMarked ? await copy() : null;
  const isExpected = target !== null && (expected === null || isSameTarget(target, expected));
  const copied = isExpected ? await awaitNewText(clipboard, old) : null;
  // The user may copy something elsewhere while we wait for a program with nothing selected
  const text = target && copied !== null && (await clipboard.wasCopiedBy(target)) ? copied : null;
  await giveBack(clipboard, saved, { old, ours: text === null ? [marker] : [marker, text] }).catch(
    () => undefined,
  );

  if (target === null) return unavailable('copy_failed');
  if (!isExpected) return { status: 'target_changed' };
  const isCaretOnly = text === null || isLineCopy(text, target, expected ?? target);
  return isCaretOnly ? { status: 'none', target } : { status: 'selected', text, target };
}

async function awaitNewText(clipboard: SelectionClipboard, old: ReadonlySet<string>): Promise<string | null> {
  for (const end = Date.now() + COPY_MS; Date.now() < end; await delay(POLL_MS)) {
    const copied = (await clipboard.readClipboardTextAll()).find((text) => !old.has(text));
    if (copied !== undefined) return copied;
  }
  return null;
}

async function giveBack(
  clipboard: SelectionClipboard,
  saved: ClipboardContent,
  { old, ours }: { old: ReadonlySet<string>; ours: readonly string[] },
): Promise<void> {
  const texts = await clipboard.readClipboardTextAll();
  const copiedByUser = texts.find((text) => !ours.includes(text) && !old.has(text));
  if (copiedByUser !== undefined) return clipboard.writeClipboardTextAll(copiedByUser);
  if (!texts.some((text) => ours.includes(text))) return;
  const { text = '', ...others } = saved;
  if (Object.keys(others).length > 0) await clipboard.restore(saved);
  else await clipboard.writeClipboardTextAll(text);
}
