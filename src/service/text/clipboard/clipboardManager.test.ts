import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { delay } from '../../../shared/async/delay.ts';
import { silentLogger } from '../../../shared/logger.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { FakeWindow } from '../../windows/testing/fakeShell.ts';
import type { PasteKeys } from '../paste/pasteRequest.ts';
import { FakeClipboard } from '../testing/fakeClipboard.ts';
import { FakePrograms, hung } from '../testing/fakePrograms.ts';
import { ClipboardManager } from './clipboardManager.ts';
import { ShellClipboard } from './shellClipboard.ts';
import { WaylandClipboard } from './waylandClipboard.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const HTML = Buffer.from('<b>mine</b>');

/** Notes what the program in front finds on the clipboard when the keys are pressed. */
function aManager(
  press?: PasteKeys['press'],
  {
    isScreenLocked = (): boolean => false,
    isHotkeyHeld = (): boolean => false,
    ownWindows = () => [] as ShellWindow[],
    programs = new FakePrograms(),
    Kind = ShellClipboard,
  } = {},
) {
  const shell = new FakeClipboard();
  const pasted: unknown[] = [];
  const keys: PasteKeys = {
    helper: null,
    press:
      press ??
      (async ({ lent, lendPrimarySelection, untilReady }) => {
        await lent;
        await lendPrimarySelection();
        await untilReady();
        pasted.push(shell.fetch());
        return { method: 'test', restoreAfterMs: 800 };
      }),
  };
  const clipboard = new Kind({ platform: 'linux', clipboard: shell, programs });
  const needs = { clipboard, keys, isScreenLocked, isHotkeyHeld, ownWindows, logger: silentLogger };
  return {
    manager: new ClipboardManager(needs),
    shell,
    pasted,
  };
}

it('gives the clipboard back before the next text may have it', async () => {
  const { manager, shell, pasted } = aManager();
  shell.held.clipboard = { text: 'mine', forms: { 'text/html': HTML } };
  shell.held.primary = { text: 'marked' };
  const answers = [manager.pasteText('one'), manager.pasteText('two')];
  expect(await answers[0]).toMatchObject({ pasted: true, method: 'test' });
  await vi.advanceTimersByTimeAsync(799);
  expect([pasted, shell.held.clipboard.text]).toEqual([['one'], 'one']);
  await vi.advanceTimersByTimeAsync(801);
  await manager.idle();
  expect(pasted).toEqual(['one', 'two']);
  expect(shell.held).toEqual({
    clipboard: { text: 'mine', forms: { 'text/html': HTML } },
    primary: { text: 'marked' },
  });
});

it.each([
  ['a password, which its manager no longer empties', { isSecret: true } as const, ''],
  ['a part of a page in a private window', { isSecret: true, forms: { 'text/html': HTML } } as const, 'mine'],
  ['anything else', {}, 'mine'],
])('gives back %s, and keeps it for half a minute or for good', async (_, mark, left) => {
  const { manager, shell } = aManager();
  shell.held.clipboard = { text: 'mine', ...mark };
  for (let second = 0; second < 30; second += 10) {
    await manager.pasteText('said');
    await vi.advanceTimersByTimeAsync(10_000);
    if (second < 20) expect(shell.held.clipboard).toEqual({ text: 'mine', ...mark });
  }
  await vi.advanceTimersByTimeAsync(2000);
  expect(shell.held.clipboard.text).toBe(left);
});

it('leaves the text on the clipboard when asked to, and after a failure, which stops nobody else', async () => {
  const { manager, shell, pasted } = aManager();
  const { restoreComplete } = await manager.pasteText('kept', { restoreClipboard: false });
  await vi.runAllTimersAsync();
  await restoreComplete;
  expect(shell.held.clipboard).toEqual({ text: 'kept' });

  const failing = aManager(async ({ lent }) => {
    await lent;
    throw new Error('no keys');
  });
  const paste = failing.manager.pasteText('lost?');
  const next = failing.manager.runClipboardOperation(async () => failing.shell.held.clipboard.text);
  await expect(paste).rejects.toThrow('no keys');
  expect(await next).toBe('lost?');
  expect(pasted).toEqual(['kept']);
});

it('pastes also when what lies on the clipboard cannot be read', async () => {
  const { manager, shell, pasted } = aManager();
  shell.read = () => Promise.reject(new Error('Bad Atom'));
  await manager.pasteText('said');
  expect(pasted).toEqual(['said']);
});

it('says when the text only stands on the clipboard', async () => {
  const { manager, shell } = aManager(async ({ lent }) => {
    await lent;
    return null;
  });
  const { pasted, restoreComplete } = await manager.pasteText('by hand');
  await restoreComplete;
  expect([pasted, shell.held.clipboard]).toEqual([false, { text: 'by hand' }]);
});

it('pastes nothing while the screen is locked, also a text that waited for its turn', async () => {
  let isLocked = false;
  const { manager, shell, pasted } = aManager(undefined, { isScreenLocked: () => isLocked });
  shell.held.clipboard = { text: 'mine' };
  const waiting = [manager.pasteText('one'), manager.pasteText('two')];
  await waiting[0];
  isLocked = true;
  await vi.runAllTimersAsync();
  expect([pasted, (await waiting[1])?.pasted, shell.held.clipboard]).toEqual([
    ['one'],
    false,
    { text: 'mine' },
  ]);
});

it.each([
  [true, true],
  [false, true],
  [false, false],
])(
  'pastes into our own panel only where a text field has the focus: %s, and loses nothing (clipboard restored: %s)',
  async (hasField, restoreClipboard) => {
    const panel = Object.assign(new FakeWindow(5, { path: '/?panel=true' }), { focused: true });
    panel.evaluate = async () => hasField as never;
    const { manager, shell, pasted } = aManager(undefined, { ownWindows: () => [panel] });
    const pasting = manager.pasteText('said', { restoreClipboard });
    if (hasField) await pasting;
    else await expect(pasting).rejects.toThrow('took no text');
    expect([pasted, shell.held.clipboard.text]).toEqual([hasField ? ['said'] : [], 'said']);
  },
);

it.each([
  [false, 'said'],
  [true, 'mine'],
])(
  'after a paste that nobody took, has the clipboard hold (text shown elsewhere: %s) "%s"',
  async (hasOtherPlace, held) => {
    const { manager, shell } = aManager();
    shell.held.clipboard = { text: 'mine' };
    shell.untilRead = async () => false;
    const pasting = manager.pasteText('said', { hasOtherPlace });
    await expect(pasting).rejects.toThrow('took no text');
    expect(shell.held.clipboard.text).toBe(held);
  },
);

it('believes a browser that fetches a text only once, as it does on Shift+Insert', async () => {
  const { manager, shell } = aManager(async ({ lent, untilReady }) => {
    await lent.then(() => untilReady());
    shell.fetch();
    return { method: 'test', restoreAfterMs: 0, isInsert: true };
  });
  shell.untilRead = async () => false;
  expect(await manager.pasteText('said')).toMatchObject({ pasted: true });
});

it('gives back what the user copied in the moment in which the text was lent', async () => {
  const { manager, shell, pasted } = aManager();
  shell.held.clipboard = { text: 'old' };
  const { lend } = shell;
  shell.lend = async () => {
    Object.assign(shell, { lend, held: { ...shell.held, clipboard: { text: 'new' } } });
    throw new Error('Another program keeps the clipboard');
  };
  const { restoreComplete } = await manager.pasteText('said');
  await vi.runAllTimersAsync();
  await restoreComplete;
  expect([pasted, shell.held.clipboard]).toEqual([['said'], { text: 'new' }]);
});

it('pastes the text and not what the user copies right before the keys, which he gets back', async () => {
  const pressed = vi.fn();
  const { manager, shell } = aManager(async ({ lent, untilReady }) => {
    await lent;
    shell.held.clipboard = { text: 'new' };
    await untilReady();
    pressed(shell.fetch());
    return { method: 'test', restoreAfterMs: 0 };
  });
  shell.held.clipboard = { text: 'old' };
  const { restoreComplete } = await manager.pasteText('said');
  await vi.runAllTimersAsync();
  await restoreComplete;
  expect([pressed.mock.calls, shell.held.clipboard]).toEqual([[['said']], { text: 'new' }]);
});

it('has no program look at the clipboard right before the keys, which would take the focus and may hang', async () => {
  const programs = new FakePrograms({ 'wl-copy': {}, 'wl-paste': hung });
  const looks: string[] = [];
  const press: PasteKeys['press'] = async ({ lent, untilReady }) => {
    await lent;
    programs.runs.length = 0;
    await untilReady();
    looks.push(...programs.runs);
    return { method: 'test', restoreAfterMs: 0 };
  };
  const { manager } = aManager(press, { programs, Kind: WaylandClipboard });
  expect([await manager.pasteText('said'), looks]).toMatchObject([{ pasted: null }, []]);
});

it('lends the text anew when the user has copied something before he answered a question', async () => {
  const { manager, shell } = aManager(async ({ lent, lendAgain, lendPrimarySelection }) => {
    await lent;
    await lendPrimarySelection();
    shell.held = { clipboard: { text: 'new' }, primary: { text: 'marked anew' } };
    await lendAgain();
    await lendPrimarySelection();
    expect(shell.held).toMatchObject({ clipboard: { text: 'said' }, primary: { text: 'said' } });
    shell.fetch();
    return { method: 'test', restoreAfterMs: 0 };
  });
  shell.held.clipboard = { text: 'old' };
  const { restoreComplete } = await manager.pasteText('said');
  await vi.runAllTimersAsync();
  await restoreComplete;
  expect(shell.held).toEqual({ clipboard: { text: 'new' }, primary: { text: 'marked anew' } });
});

it.each([
  ['', 0],
  [', also from a moment before the keys on', 30],
])(
  'presses no key while the user speaks on with his hotkey held%s, and then pastes the text, not what he copied',
  async (_when, heldFromMs) => {
    let isHeld = heldFromMs === 0;
    setTimeout(() => {
      isHeld = true;
    }, heldFromMs);
    const pressed = vi.fn();
    const press: PasteKeys['press'] = async ({ lent, untilReady }) => {
      await lent;
      await untilReady(50);
      pressed(shell.fetch());
      return { method: 'test', restoreAfterMs: 0 };
    };
    const { manager, shell } = aManager(press, { isHotkeyHeld: () => isHeld });
    const pasting = manager.pasteText('spoken');
    await vi.advanceTimersByTimeAsync(60_000);
    expect(pressed).not.toHaveBeenCalled();
    shell.held.clipboard = { text: 'copied meanwhile' };
    isHeld = false;
    await vi.runAllTimersAsync();
    await (await pasting).restoreComplete;
    expect([pressed.mock.calls, shell.held.clipboard.text]).toEqual([[['spoken']], 'copied meanwhile']);
  },
);

it('presses no keys into a dictation that begins while the text is made ready', async () => {
  let isHeld = true;
  const { manager, shell, pasted } = aManager(undefined, { isHotkeyHeld: () => isHeld });
  const pasting = manager.pasteText('spoken');
  await vi.advanceTimersByTimeAsync(3000);
  shell.isOurs = () => delay(200).then(() => true);
  isHeld = false;
  await vi.advanceTimersByTimeAsync(100);
  isHeld = true;
  await vi.advanceTimersByTimeAsync(3000);
  expect(pasted).toEqual([]);
  isHeld = false;
  await vi.runAllTimersAsync();
  await (await pasting).restoreComplete;
  expect(pasted).toEqual(['spoken']);
});

it('leaves the user the very text that was pasted when he has copied it', async () => {
  const { manager, shell } = aManager();
  shell.held.clipboard = { text: 'old' };
  const { restoreComplete } = await manager.pasteText('said');
  shell.held.clipboard = { text: 'said' };
  await vi.runAllTimersAsync();
  await restoreComplete;
  expect(shell.held.clipboard).toEqual({ text: 'said' });
});

it('takes the text back only when a busy program has read it to its end', async () => {
  const { manager, shell } = aManager();
  shell.held.clipboard = { text: 'mine' };
  shell.untilRead = () => delay(2000).then(() => true);
  void manager.pasteText('spoken');
  await vi.advanceTimersByTimeAsync(2000);
  expect(shell.held.clipboard.text).toBe('spoken');
  await vi.runAllTimersAsync();
  await manager.idle();
  expect(shell.held.clipboard).toEqual({ text: 'mine' });
});

it('leaves the text there while the program in front is busy with its paste', async () => {
  const { manager, shell } = aManager(async ({ lent, untilReady }) => {
    await lent;
    await untilReady(0, { kind: 'x11-window', id: '7', windowClass: null });
    shell.untilAnswered = () => delay(3000);
    shell.fetch();
    return { method: 'test', restoreAfterMs: 0 };
  });
  shell.held.clipboard = { text: 'mine' };
  await manager.pasteText('spoken');
  await vi.advanceTimersByTimeAsync(3000);
  expect(shell.held.clipboard.text).toBe('spoken');
  await vi.runAllTimersAsync();
  await manager.idle();
  expect(shell.held.clipboard).toEqual({ text: 'mine' });
});

it('tells of no lost text while the program in front hangs, which takes it when it goes on', async () => {
  const { manager, shell } = aManager(async ({ lent, untilReady }) => {
    await lent;
    await untilReady(0, { kind: 'x11-window', id: '7', windowClass: null });
    shell.untilAnswered = () => delay(8000);
    setTimeout(() => shell.fetch(), 8100);
    return { method: 'test', restoreAfterMs: 0 };
  });
  const pasting = manager.pasteText('spoken');
  await vi.runAllTimersAsync();
  expect(await pasting).toMatchObject({ pasted: true });
});

it('leaves a text that was only looked at before the keys on the clipboard, and says so', async () => {
  const { manager, shell } = aManager(async ({ lent, untilReady }) => {
    await lent;
    shell.fetch();
    await untilReady();
    return { method: 'test', restoreAfterMs: 0 };
  });
  shell.held.clipboard = { text: 'mine' };
  const isRefused = expect(manager.pasteText('spoken')).rejects.toThrow('took no text');
  await vi.runAllTimersAsync();
  await isRefused;
  await manager.idle();
  expect(shell.held.clipboard).toEqual({ text: 'spoken' });
});

it('copies nothing that is no text, however long it says it is', async () => {
  const { manager, shell } = aManager();
  shell.held.clipboard = { text: 'mine' };
  await expect(manager.writeClipboard({ length: 1e9 } as never)).rejects.toThrow('Only a text');
  expect(shell.held.clipboard).toEqual({ text: 'mine' });
});
