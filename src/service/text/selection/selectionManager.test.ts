import { describe, expect, it, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { PasteOptions, PasteResult } from '../paste/pasteRequest.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';
import { SelectionManager, type SelectionManagerNeeds } from './selectionManager.ts';
import type { SelectionRead } from './selectionRead.ts';

const window = (id: string): PasteTarget => ({
  kind: 'win-hwnd',
  id,
  windowClass: null,
  exeName: null,
  isTerminal: false,
});
const target = window('0x1');
const selected = (text: string): SelectionRead => ({ status: 'selected', text, target });
const none: SelectionRead = { status: 'none', target };
const editable: SelectionRead = { status: 'editable', target };

function aManager(reads: SelectionRead[] = [], needs: Partial<SelectionManagerNeeds> = {}) {
  const clock = { now: 0 };
  const pasteWithinTurn = vi.fn(
    async (_text: string, _options?: PasteOptions): Promise<PasteResult> => ({
      pasted: true,
      method: 'test',
      restoreComplete: Promise.resolve(),
    }),
  );
  const manager = new SelectionManager({
    findTarget: async () => target,
    readSelection: async () => reads.shift() ?? none,
    markedInNote: async () => null,
    rewriteInNote: async () => false,
    clipboard: {
      runClipboardOperation: (operation) => operation(),
      pasteWithinTurn,
      writeClipboard: async () => ({ success: true }),
    },
    monitor: { lastTargetPid: null, readFrontmostPid: async () => null },
    logger: silentLogger,
    now: () => clock.now,
    ...needs,
  });
  /** The session that a press opens. */
  const press = async () => {
    await manager.captureTarget();
    const capture = await manager.captureSelectedText({ probeEditable: true });
    return 'sessionId' in capture ? capture.sessionId : '';
  };
  return { manager, press, clock, pasteWithinTurn };
}

describe('the window that the user was in', () => {
  it('is that of the newest press, however late an older look ends', async () => {
    const looks: Array<(found: PasteTarget | null) => void> = [];
    const findTarget = () => new Promise<PasteTarget | null>((resolve) => looks.push(resolve));
    const { manager } = aManager([], { findTarget });
    const captures = [manager.captureTarget(), manager.captureTarget()];
    const asked = manager.getWinTarget();
    looks[1]?.(window('new'));
    looks[0]?.(window('old'));
    await Promise.all(captures);
    expect([await asked, await manager.getWinTarget()]).toEqual([window('new'), window('new')]);
  });

  it('is unknown after a look that failed', async () => {
    const answers = [Promise.resolve(window('first')), Promise.reject(new Error('no helper'))];
    const { manager } = aManager([], { findTarget: () => answers.shift() as Promise<PasteTarget> });
    await manager.captureTarget();
    await manager.captureTarget();
    expect(await manager.getWinTarget()).toBeNull();
    expect(await manager.captureSelectedText()).toEqual({
      status: 'unavailable',
      code: 'target_unavailable',
    });
  });
});

it.each([
  ['😀'.repeat(6000), { status: 'selected', characterCount: 6000 }],
  ['x'.repeat(6001), { status: 'readable', characterCount: 6001 }],
  ['x'.repeat(100_001), { status: 'too_large', characterCount: 100_001, maxCharacters: 100_000 }],
])(
  'counts the signs that a reader sees, and takes a longer text for questions alone',
  async (text, expected) => {
    const { manager } = aManager([selected(text)]);
    await manager.captureTarget();
    expect(await manager.captureSelectedText()).toMatchObject(expected);
  },
);

it.each<[string, SelectionRead, string | undefined]>([
  ['is still selected', selected('old'), undefined],
  ['was changed', selected('old '), 'selection_changed'],
  ['is no longer selected', none, 'selection_changed'],
  ['lies in another program', { status: 'target_changed' }, 'target_changed'],
  ['cannot be read', { status: 'unavailable', code: 'copy_failed' }, 'selection_unavailable'],
])('replaces a text that %s, or says why not', async (_, read, code) => {
  const { manager, press, pasteWithinTurn } = aManager([selected('old'), read]);
  const session = await press();
  expect(await manager.replaceSelectedText(session, '')).toEqual({
    success: false,
    code: 'invalid_replacement',
  });
  const answer = await manager.replaceSelectedText(session, 'new', { restoreClipboard: true });
  expect(answer).toEqual(code ? { success: false, code } : { success: true });
  expect(pasteWithinTurn.mock.calls).toMatchObject(code ? [] : [['new', { restoreClipboard: true }]]);
  expect(await manager.replaceSelectedText(session, 'new')).toEqual({
    success: false,
    code: 'session_expired',
  });
});

it('leaves the note alone to which the user went after the press', async () => {
  const inFront = [target, window('0x2'), target, target];
  const { manager } = aManager([], {
    findTarget: async () => inFront.shift() ?? null,
    markedInNote: async () => ({ text: 'Wordy', markdown: '**Wordy**' }),
  });
  await manager.captureTarget();
  expect(await manager.captureSelectedText()).toEqual({ status: 'target_changed' });
  await manager.captureTarget();
  expect(await manager.captureSelectedText()).toMatchObject({ status: 'selected', markdown: '**Wordy**' });
});

it('pastes at a caret only while it is one, into the window that it was in', async () => {
  const { manager, press, pasteWithinTurn } = aManager([
    editable,
    editable,
    editable,
    selected('typed since'),
  ]);
  expect(await manager.pasteAtCapturedTarget(await press(), 'answer')).toEqual({ success: true });
  expect(pasteWithinTurn.mock.calls).toMatchObject([['answer ', { targetWindow: '0x1' }]]);
  expect(await manager.pasteAtCapturedTarget(await press(), 'answer')).toEqual({
    success: false,
    code: 'target_changed',
  });
});

it('parts an answer from the word that it follows', async () => {
  const { manager, press, pasteWithinTurn } = aManager([editable, { ...editable, beside: ['d', '.'] }]);
  await manager.pasteAtCapturedTarget(await press(), 'answer');
  expect(pasteWithinTurn.mock.calls[0]?.[0]).toBe(' answer');
});

it('takes no session for the other purpose, nor after five minutes', async () => {
  const { manager, press, clock } = aManager([editable, selected('old'), selected('old')]);
  const expired = { success: false, code: 'session_expired' };
  const caret = await press();
  expect(await manager.replaceSelectedText(caret, 'new')).toEqual(expired);
  expect(await manager.pasteAtCapturedTarget(caret, 'new')).toEqual(expired);
  expect(await manager.pasteAtCapturedTarget(await press(), 'new')).toEqual(expired);
  const late = await press();
  clock.now += 300_000;
  expect(await manager.replaceSelectedText(late, 'new')).toEqual(expired);
});

it('says when the text was not pasted', async () => {
  const reads = Array.from({ length: 4 }, () => selected('old'));
  const { manager, press, pasteWithinTurn } = aManager(reads);
  pasteWithinTurn.mockRejectedValueOnce(new Error('no keys'));
  const failure = { success: false, code: 'paste_failed' };
  expect(await manager.replaceSelectedText(await press(), 'new')).toEqual({ ...failure, error: 'no keys' });
  pasteWithinTurn.mockResolvedValueOnce({ pasted: false, method: null, restoreComplete: Promise.resolve() });
  expect(await manager.replaceSelectedText(await press(), 'new')).toEqual(failure);
});
