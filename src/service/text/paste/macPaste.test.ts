import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { lentText } from '../testing/fakeClipboard.ts';
import { type Answers, FakePrograms, failed, hung } from '../testing/fakePrograms.ts';
import { MacAccessibility } from './macAccessibility.ts';
import { MacPaste } from './macPaste.ts';
import type { PasteOptions } from './pasteRequest.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function aMac(answers: Answers, trusted = true) {
  const programs = new FakePrograms(answers);
  const isTrusted = vi.fn(() => trusted);
  const accessibility = new MacAccessibility({ programs, isTrusted });
  const writeText = vi.fn(async () => undefined);
  const keys = new MacPaste({ programs, accessibility, writeText });
  const press = async (options: PasteOptions = {}) => {
    programs.runs.length = 0;
    const start = Date.now();
    const pressing = keys
      .press({ ...options, text: 'hello', ...lentText })
      .catch(({ message }: Error) => message)
      .then((outcome) => ({ outcome, milliseconds: Date.now() - start }));
    await vi.runAllTimersAsync();
    return pressing;
  };
  return { programs, accessibility, isTrusted, writeText, keys, press };
}

const HELPER = { 'macos-fast-paste': {}, osascript: {} };

it.each([
  ['the helper', HELPER, {}, 'cgevent', 120],
  ['the helper, live', HELPER, { fromStreaming: true }, 'cgevent', 15],
  ['the script', { osascript: {} }, {}, 'applescript', 120],
  ['the script, live', { osascript: {} }, { fromStreaming: true }, 'applescript', 50],
])('presses Cmd+V through %s', async (_, answers, options, method, milliseconds) => {
  expect(await aMac(answers).press(options)).toEqual({
    outcome: { method, restoreAfterMs: 450 },
    milliseconds,
  });
});

it('goes on with the script once the helper has failed', async () => {
  const { press, keys, programs } = aMac({ ...HELPER, 'macos-fast-paste': { code: 2 } });
  expect((await press()).outcome).toMatchObject({ method: 'applescript' });
  expect(keys.helper).toBeNull();
  await press();
  expect(programs.runs.map((run) => run.split(' ')[0])).toEqual(['osascript']);
});

it.each<[Answers, RegExp]>([
  [{ ...HELPER, 'macos-fast-paste': { code: 3 } }, /^Paste could not resolve the active keyboard layout\./],
  [{ ...HELPER, 'macos-fast-paste': hung }, /^Paste operation timed out\./],
  [{ osascript: { code: 1, stderr: 'no\n' } }, /^Paste failed \(code 1: no\)\. Text is copied to clipboard/],
  [{}, /^Paste command failed: osascript is missing\./],
])('writes the text again and tries once more before it gives up: %j', async (answers, message) => {
  const { press, writeText, programs } = aMac(answers);
  expect((await press()).outcome).toMatch(message);
  expect([writeText.mock.calls, programs.runs.length]).toEqual([[['hello']], 2]);
});

it('presses nothing without the permission, and explains that at most every five seconds', async () => {
  const { press, programs, isTrusted, accessibility } = aMac({ osascript: failed }, false);
  expect((await press({ allowClipboardFallback: true })).outcome).toBeNull();
  expect(programs.runs).toEqual([]);
  expect((await press()).outcome).toMatch(/^Accessibility permissions required/);
  expect(programs.runs).toEqual([expect.stringMatching(/display dialog "🔒.*“Orvane” entries/s)]);
  await press();
  expect(programs.runs).toEqual([]);
  isTrusted.mockReturnValue(true);
  expect([
    accessibility.checkAccessibilityPermissions(),
    accessibility.checkAccessibilityPermissions(true),
  ]).toEqual([false, true]);
  vi.advanceTimersByTime(5000);
  expect(accessibility.checkAccessibilityPermissions()).toBe(true);
});

it('opens the settings in whichever way the system knows', async () => {
  const open = ([first]: readonly string[]) => (first === '-b' ? {} : failed);
  const { press, programs } = aMac({ osascript: {}, open }, false);
  await press();
  expect(programs.runs.slice(1)).toEqual([
    'open x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility',
    'open -b com.apple.systempreferences',
  ]);
});
