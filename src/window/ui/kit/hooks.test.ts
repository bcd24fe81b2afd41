/*
 * Tests two hooks: a flag that shows only once it has lasted a while, under fake timers, and a
 * paste that falls back from the service's clipboard to the page's. The clean-up after each test
 * brings back the real timers and the page's own clipboard, so neither leaks into the next test.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import '../../settings/index.ts';
import { useClipboard } from './clipboard/useClipboard.ts';
import { useDelayedFlag } from './useDelayedFlag.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a flag shows when it lasts, and goes at once', () => {
  vi.useFakeTimers();
  const { result, rerender } = renderHook(({ flag }) => useDelayedFlag(flag), {
    initialProps: { flag: true },
  });
  // Gives what the hook showed at the end of the wait, then what it shows right after the new
  // flag.
  const after = (milliseconds: number, flag: boolean) => {
    act(() => void vi.advanceTimersByTime(milliseconds));
    const shown = result.current;
    rerender({ flag });
    return [shown, result.current];
  };
  expect(after(250, false)).toEqual([false, false]);
  // The flag fell after 250 ms, too soon to show. A timer left running from then would make the
  // first value true.
  expect(after(500, true)).toEqual([false, false]);
  expect(after(300, false)).toEqual([true, false]);
  expect(after(0, true)).toEqual([false, false]);
});

test.each([
  [' word ', 'unread', ['word']],
  ['  ', ' other ', ['other']],
  ['  ', '', ['Clipboard Paste Failed']],
])('with "%s" in the clipboard and "%s" in the page\'s, pasting ends with %j', async (own, page, outcome) => {
  const service = fakeService({
    readClipboard: () => own,
    getLogLevel: () => 'info',
    log: () => ({ success: true }),
  });
  vi.spyOn(navigator.clipboard, 'readText').mockResolvedValue(page);
  // Takes the pasted text and the titles of messages alike, so one too many of either fails the
  // test.
  const seen: string[] = [];
  const { result } = renderHook(() => useClipboard(({ title }) => seen.push(title)));
  await result.current.pasteFromClipboardWithFallback((text) => seen.push(text));
  expect(seen).toEqual(outcome);
  const paste = result.current.pasteFromClipboard(() => undefined);
  await (own.trim() ? paste : expect(paste).rejects.toThrow('Empty clipboard'));
  service.stop();
});
