import { randomUUID } from 'node:crypto';
import { delay } from '../../../shared/async/delay.ts';
import { clamp } from '../../../shared/clamp.ts';
import type { ClipboardContent } from '../../../shell/index.ts';
import type { ClipboardManager } from '../clipboard/clipboardManager.ts';
import type { DesktopClipboard } from '../clipboard/desktopClipboard.ts';
import { isSameTarget, type PasteTarget } from '../target/pasteTarget.ts';
import { isLineCopy } from './lineCopyEditors.ts';
import { type ReadOptions, type SelectionRead, unavailable } from './selectionRead.ts';

/** Has the program in front copy. Answers which one that was, or null when it did not work. */
export type CopyStep = () => Promise<PasteTarget | null>;

type SelectionClipboard = Pick<
  DesktopClipboard,
  | 'save'
  | 'restore'
  | 'readText'
  | 'lendText'
  | 'isAbandoned'
  | 'wasCopiedBy'
  | 'untilAnswered'
  | 'readMarkedIn'
>;

interface CopyNeeds extends Pick<ClipboardManager, 'forgetSoon'> {
  clipboard: SelectionClipboard;
}

/**
 * How long a program may take to copy. A command spoken with nothing selected waits for all of it, and its answer once more:
 * the user may have selected something since, but hardly anybody has.
 */
const COPY_MS = { command: 2000, answer: 500 } as const;
/** One that is busy copies later. Given up before, it would take the clipboard from the user then. */
const BUSY_COPY_MS = 10_000;
/** A copy takes many times as long as an answer. */
const COPY_ANSWERS = 20;
const POLL_MS = 20;
const GIVE_BACK_ATTEMPTS = 5;

/**
 * Reads what is selected by having it copied, and gives the user his clipboard back. Only a text that was not there
 * before can be the selection.
 */
export async function copySelection(
  needs: CopyNeeds,
  copy: CopyStep,
  expected: PasteTarget | null,
  { isForAnswer = false }: ReadOptions = {},
): Promise<SelectionRead> {
  const { clipboard } = needs;
  const marker = `__ORVANE_SELECTION_${randomUUID()}__`;
  let saved = await clipboard.save().catch(() => null);
  if (!saved) return unavailable('copy_failed');
  const mark = (before: ClipboardContent) => clipboard.lendText(marker, before).then(() => true);
  /** The user may have copied something in that moment, and wants that back. */
  const markAnew = async () => {
    saved = await clipboard.save();
    return mark(saved);
  };
  // Where another program keeps the clipboard for itself, what shows up there could be anybody's
  const isMarked = await mark(saved)
    .catch(markAnew)
    .catch(() => false);
  const old = [marker, saved.text ?? ''];

  const copyMs = COPY_MS[isForAnswer ? 'answer' : 'command'];
  const target = isMarked ? await copy() : null;
  const isExpected = target !== null && (expected === null || isSameTarget(target, expected));
  const copied = isExpected ? await awaitNewText(clipboard, old, copy, target, copyMs) : null;
  // The user may copy something elsewhere while we wait for a program with nothing selected
  const text = target && copied !== null && (await clipboard.wasCopiedBy(target)) ? copied : null;
  await giveBack(needs, saved, text === null ? old : [...old, text], isExpected ? target : null);

  if (target === null) return unavailable('copy_failed');
  if (!isExpected) return { status: 'target_changed' };
  const isCaretOnly = text === null || (await isLineCopy(clipboard, text, target, expected ?? target));
  return isCaretOnly ? { status: 'none', target } : { status: 'selected', text, target };
}

/** Unless the user has copied something since. A copy that comes late may take the clipboard in that moment. */
async function giveBack(
  { clipboard, forgetSoon }: CopyNeeds,
  saved: ClipboardContent,
  lent: readonly string[],
  copier: PasteTarget | null,
): Promise<void> {
  /** A marked picture was copied for us, too. */
  const isOurs = async (current: string) =>
    lent.includes(current) || (current === '' && copier !== null && (await clipboard.wasCopiedBy(copier)));
  for (let attempt = 0; attempt < GIVE_BACK_ATTEMPTS; attempt++) {
    const current = await clipboard.readText().catch(() => null);
    if (current !== null && !(await isOurs(current)) && !(await clipboard.isAbandoned())) return;
    const isBack = await clipboard.restore(saved).then(
      () => true,
      () => false,
    );
    if (isBack) return forgetSoon(saved);
    await delay(POLL_MS);
  }
}

async function awaitNewText(
  clipboard: SelectionClipboard,
  old: readonly string[],
  copyAgain: CopyStep,
  target: PasteTarget,
  copyMs: number,
): Promise<string | null> {
  let hasCopiedAgain = false;
  const began = Date.now();
  let end = began + BUSY_COPY_MS;
  void clipboard.untilAnswered(target, BUSY_COPY_MS).then(() => {
    end = began + clamp(COPY_ANSWERS * (Date.now() - began), copyMs, BUSY_COPY_MS);
  });
  // After a halt of this process the time is up, but the copy may be there. For another one nobody would wait
  for (let isLast = false; !isLast; await delay(POLL_MS)) {
    isLast = Date.now() >= end;
    const copied = await clipboard.readText().catch(() => null);
    if (copied && !old.includes(copied)) return copied;
    if (isLast || copied !== '' || hasCopiedAgain || !(await clipboard.isAbandoned())) continue;
    hasCopiedAgain = true;
    await copyAgain();
  }
  return null;
}
