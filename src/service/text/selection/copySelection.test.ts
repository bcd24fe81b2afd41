import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ClipboardContent } from '../../../shell/index.ts';
import { DesktopClipboard } from '../clipboard/desktopClipboard.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';
import { FakeClipboard } from '../testing/fakeClipboard.ts';
import { aSession, FakePrograms } from '../testing/fakePrograms.ts';
import { copySelection } from './copySelection.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** As if the time for copying had passed. */
async function read(...args: Parameters<typeof copySelection>) {
  const reading = copySelection(...args);
  await vi.advanceTimersByTimeAsync(1500);
  return reading;
}

const editor: PasteTarget = { kind: 'x11-window', id: '7', windowClass: 'code' };
const writer: PasteTarget = { kind: 'x11-window', id: '8', windowClass: 'writer' };

/** A desktop whose two display servers keep a clipboard each. */
function aDesktop(x11: ClipboardContent, wayland: string) {
  const shell = new FakeClipboard();
  shell.held.clipboard = x11;
  const beside = { text: wayland };
  const programs = new FakePrograms({
    'wl-copy': () => {
      beside.text = String(programs.inputs.at(-1));
      return {};
    },
    'wl-paste': () => ({ stdout: beside.text }),
  });
  const clipboard = new DesktopClipboard({
    platform: 'linux',
    session: aSession({}),
    clipboard: shell,
    programs,
  });
  const copyTo =
    (text: string | null, target = writer) =>
    async () => {
      if (text !== null) shell.held.clipboard = { text };
      return target;
    };
  return { shell, beside, clipboard, copyTo, held: () => [shell.held.clipboard, beside.text] };
}

it('tells what is selected from what the clipboards hold, and gives them back', async () => {
  const { clipboard, copyTo, held } = aDesktop({ text: 'mine' }, 'mine too');
  expect(await read(clipboard, copyTo('selected'), writer)).toEqual({
    status: 'selected',
    text: 'selected',
    target: writer,
  });
  expect(held()).toEqual([{ text: 'mine' }, 'mine']);
});

it.each<[string, string | null, PasteTarget, object]>([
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
])('when %s', async (_, text, target, expected) => {
  const { clipboard, copyTo, held } = aDesktop({ text: 'mine', html: '<b>mine</b>' }, 'mine');
  expect(await read(clipboard, copyTo(text, target), null)).toEqual(expected);
  expect(held()[0]).toEqual({ text: 'mine', html: '<b>mine</b>' });
});

it('keeps what the user copies meanwhile', async () => {
  const { clipboard, beside, held } = aDesktop({ text: 'mine' }, 'mine');
  const copy = async () => {
    beside.text = 'copied by the user';
    return editor;
  };
  expect(await read(clipboard, copy, writer)).toEqual({ status: 'target_changed' });
  expect(held()).toEqual([{ text: 'copied by the user' }, 'copied by the user']);
});

it('leaves nothing behind when the program does not copy', async () => {
  const { clipboard, held } = aDesktop({}, '');
  const failed = { status: 'unavailable', code: 'copy_failed' };
  expect(await read(clipboard, async () => null, writer)).toEqual(failed);
  expect(held()).toEqual([{ text: '' }, '']);
});

it('copies nothing while another program keeps the clipboard for itself', async () => {
  const { shell, clipboard, copyTo } = aDesktop({ text: 'mine' }, '');
  shell.write = async () => {
    throw new Error('Another program keeps the clipboard');
  };
  const copy = vi.fn(copyTo('selected'));
  expect(await read(clipboard, copy, writer)).toEqual({ status: 'unavailable', code: 'copy_failed' });
  expect(copy).not.toHaveBeenCalled();
});
