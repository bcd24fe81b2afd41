/*
 * Plays a program that copies into a fake clipboard and checks two things about copySelection:
 * what it reports as selected, and what the clipboard holds afterwards. aDesktop puts the user's
 * content into the fake shell and wraps it in a real ShellClipboard, copyTo makes the copy step,
 * and read runs the whole thing on fake time. Failures are staged by replacing a method of the
 * shell, which often puts the original back on its first call so that the next attempt succeeds.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { delay } from '../../../shared/async/delay.ts';
import type { ClipboardContent } from '../../../shell/index.ts';
import { ShellClipboard } from '../clipboard/shellClipboard.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';
import { FakeClipboard } from '../testing/fakeClipboard.ts';
import { FakePrograms } from '../testing/fakePrograms.ts';
import { copySelection } from './copySelection.ts';

// copySelection polls with delay and measures with Date.now, and the fake timers drive both, so
// seconds of waiting take no real time.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Arguments = Parameters<typeof copySelection>;
/**
 * Shared by the tests and not cleared between them, so only its last call says something about the
 * current one.
 */
const forgetSoon = vi.fn();

/** As if the time for copying had passed. */
async function read(clipboard: ShellClipboard, copy: Arguments[1], expected: Arguments[2]) {
  const reading = copySelection({ clipboard, forgetSoon }, copy, expected);
  // Longer than the 2000 ms that a spoken command waits, so that a read with nothing selected also
  // comes to its end.
  await vi.advanceTimersByTimeAsync(2500);
  return reading;
}

const editor: PasteTarget = { kind: 'x11-window', id: '7', windowClass: 'code' };
const writer: PasteTarget = { kind: 'x11-window', id: '8', windowClass: 'writer' };

function aDesktop(content: ClipboardContent) {
  const shell = new FakeClipboard();
  shell.held.clipboard = content;
  const clipboard = new ShellClipboard({ platform: 'linux', clipboard: shell, programs: new FakePrograms() });
  // Null stands for a program that answers but copies nothing, and leaves on the clipboard what
  // was there.
  const copyTo =
    (text: string | null, target = writer) =>
    async () => {
      if (text !== null) shell.held.clipboard = { text };
      return target;
    };
  return { shell, clipboard, copyTo };
}

// The text "mine" is what was saved before, so its turning up again cannot prove a copy and the
// wait runs out. A single line with its break from the editor is what it copies with only a caret,
// so it counts as none; two lines must have been selected.
it.each<[string, string | null, PasteTarget, object]>([
  ['a text is selected', 'chosen', writer, { status: 'selected', text: 'chosen', target: writer }],
  ['nothing was copied', null, writer, { status: 'none', target: writer }],
  ['an old text comes up', 'mine', writer, { status: 'none', target: writer }],
  ['an editor copies the line of the caret', 'line\r\n', editor, { status: 'none', target: editor }],
  [
    'an editor copies two lines',
    'one\ntwo\n',
    editor,
    { status: 'selected', text: 'one\ntwo\n', target: editor },
  ],
  ['a line is selected elsewhere', 'line\n', writer, { status: 'selected', text: 'line\n', target: writer }],
])('tells what is selected when %s, and gives the clipboard back', async (_, text, target, expected) => {
  // Has a second form besides the text, so that giving back the plain text alone would fail.
  const mine = { text: 'mine', forms: { 'text/html': Buffer.from('<b>mine</b>') } };
  const { shell, clipboard, copyTo } = aDesktop(mine);
  expect(await read(clipboard, copyTo(text, target), null)).toEqual(expected);
  expect(shell.held.clipboard).toEqual(mine);
});

it.each([
  ['line\n', 'selected'],
  ['marked before', 'none'],
])('goes by what an editor nobody knows has marked, "%s"', async (marked, status) => {
  const { shell, clipboard, copyTo } = aDesktop({ text: 'mine' });
  // The copy is "line\n" in both rows. If the same text is marked, it was selected; if something
  // else is, the program has merely copied the line of its caret.
  shell.held.primary = { text: marked };
  expect(await read(clipboard, copyTo('line\n'), null)).toMatchObject({ status });
});

it('gives the clipboard back also where a late copy takes it for a moment', async () => {
  const { shell, clipboard, copyTo } = aDesktop({ text: 'mine' });
  const { write } = shell;
  shell.write = async () => {
    // Only one write fails, as the original is back before the error is thrown. giveBack tries
    // again 20 ms later, up to five times in all.
    shell.write = write;
    throw new Error('Another program keeps the clipboard');
  };
  await read(clipboard, copyTo('chosen'), null);
  expect(shell.held.clipboard).toEqual({ text: 'mine' });
});

it('has a program copy again that has left the clipboard empty, and gives it back', async () => {
  const { shell, clipboard, copyTo } = aDesktop({ text: 'mine' });
  // The second copy is asked for when the clipboard reads as empty and abandoned. This happens
  // once per read, so a program that keeps on emptying it cannot cause a loop.
  const copies = [copyTo(''), copyTo('chosen')];
  const copy = async () => {
    const target = (await copies.shift()?.()) ?? null;
    if (!shell.held.clipboard.text) shell.held.clipboard = {};
    return target;
  };
  expect(await read(clipboard, copy, null)).toMatchObject({ status: 'selected', text: 'chosen' });
  expect(shell.held.clipboard).toEqual({ text: 'mine' });
});

it('finds a copy that was made while this process was halted until its time was up', async () => {
  const { shell, clipboard } = aDesktop({ text: 'mine' });
  const copy = async () => {
    setTimeout(() => {
      // The clock jumps past even the longest wait of ten seconds. awaitNewText notes that the
      // time is up before it reads, and so still reads once more and finds the text.
      vi.setSystemTime(Date.now() + 60_000);
      shell.held.clipboard = { text: 'chosen' };
    }, 10);
    return writer;
  };
  expect(await read(clipboard, copy, null)).toMatchObject({ status: 'selected', text: 'chosen' });
});

it('waits less for a copy when an answer is written than when a command is spoken', async () => {
  const { clipboard, copyTo } = aDesktop({ text: 'mine' });
  const waited = async (options: Arguments[3]) => {
    const began = Date.now();
    const needs = { clipboard, forgetSoon };
    // Takes the time when the read settles, not when the 2500 ms have been played. The limits of
    // 500 and 2000 ms get some room for the polling.
    const reading = copySelection(needs, copyTo(null), null, options).then(() => Date.now() - began);
    await vi.advanceTimersByTimeAsync(2500);
    return reading;
  };
  expect(await waited({ isForAnswer: true })).toBeLessThan(700);
  expect(await waited({})).toBeGreaterThan(1900);
});

it('waits for a busy program, which would take the clipboard from the user later', async () => {
  const { shell, clipboard, copyTo } = aDesktop({ text: 'mine' });
  // An answer after 3000 ms suggests 20 times as long for a copy, 60,000 ms, which is cut to
  // 10,000. The copy below comes later than the usual 2000 ms but within that.
  shell.untilAnswered = () => delay(3000);
  const reading = read(clipboard, copyTo(null), null);
  await vi.advanceTimersByTimeAsync(4000);
  shell.held.clipboard = { text: 'chosen' };
  await vi.advanceTimersByTimeAsync(100);
  expect(await reading).toMatchObject({ status: 'selected', text: 'chosen' });
  expect(shell.held.clipboard).toEqual({ text: 'mine' });
});

it('gives the clipboard back where a picture is selected', async () => {
  const { shell, clipboard } = aDesktop({ text: 'mine' });
  const copy = async () => {
    // A picture reads as an empty text, which never counts as a selection. It is replaced all the
    // same, because the expected program has copied it.
    shell.held.clipboard = { forms: { 'image/png': Buffer.from('picture') } };
    return writer;
  };
  expect(await read(clipboard, copy, writer)).toEqual({ status: 'none', target: writer });
  expect(shell.held.clipboard).toEqual({ text: 'mine' });
});

it('has a password forgotten in time that it gives back', async () => {
  const password = { text: 'correct horse', isSecret: true } as const;
  const { shell, clipboard, copyTo } = aDesktop(password);
  await read(clipboard, copyTo('chosen'), null);
  expect([shell.held.clipboard, forgetSoon.mock.lastCall]).toEqual([password, [password]]);
});

it('keeps what the user copies meanwhile', async () => {
  const { shell, clipboard, copyTo } = aDesktop({ text: 'mine' });
  // The copy step names the editor while the writer is expected, so nothing is waited for. The
  // text is neither the marker nor the old one, and giveBack leaves it alone.
  const copy = copyTo('copied by the user', editor);
  expect(await read(clipboard, copy, writer)).toEqual({ status: 'target_changed' });
  expect(shell.held.clipboard).toEqual({ text: 'copied by the user' });
});

it('gives back what the user copies in the moment in which the clipboard is lent', async () => {
  const { shell, clipboard, copyTo } = aDesktop({ text: 'mine' });
  const { lend } = shell;
  shell.lend = async () => {
    shell.lend = lend;
    // Marking fails after the user's new text has arrived. The second attempt saves the clipboard
    // afresh, so "new" is given back and not "mine".
    shell.held.clipboard = { text: 'new' };
    throw new Error('The desktop does not offer the text');
  };
  expect(await read(clipboard, copyTo('chosen'), writer)).toMatchObject({ text: 'chosen' });
  expect(shell.held.clipboard).toEqual({ text: 'new' });
});

it('leaves nothing behind when the program does not copy', async () => {
  const { shell, clipboard } = aDesktop({});
  const failed = { status: 'unavailable', code: 'copy_failed' };
  expect(await read(clipboard, async () => null, writer)).toEqual(failed);
  // The marker was on the clipboard before the copy failed. An empty text shows that it was
  // removed, although there was nothing to give back.
  expect(shell.held.clipboard).toMatchObject({ text: '' });
});

it('copies nothing while another program keeps the clipboard for itself', async () => {
  const { shell, clipboard, copyTo } = aDesktop({ text: 'mine' });
  // This one keeps failing, so the second attempt at marking fails too. Without a marker a new
  // text could not be told from anybody else's, hence the program is not even asked to copy.
  shell.lend = async () => {
    throw new Error('Another program keeps the clipboard');
  };
  const copy = vi.fn(copyTo('selected'));
  expect(await read(clipboard, copy, writer)).toEqual({ status: 'unavailable', code: 'copy_failed' });
  expect(copy).not.toHaveBeenCalled();
});
