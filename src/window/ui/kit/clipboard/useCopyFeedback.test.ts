/*
 * Tests how long a copy stays confirmed, what a change of text does to it, and the fallback to the
 * page's clipboard. A fake service answers each write with `isReachable`, which a test can switch
 * off before it copies. Fake timers stand in for the wait.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { useCopyFeedback } from './useCopyFeedback.ts';

let service: ReturnType<typeof fakeService>;
let isReachable = true;
beforeEach(() => {
  vi.useFakeTimers();
  isReachable = true;
  service = fakeService({ writeClipboard: () => ({ success: isReachable }) });
});
afterEach(() => {
  service.stop();
  vi.useRealTimers();
});

const feedbackFor = (first: string) =>
  renderHook(({ text }) => useCopyFeedback(text), { initialProps: { text: first } });
/**
 * The async form also lets pending promises settle between timers, and `act` applies the state
 * they set.
 */
const pass = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));

test('each copy is confirmed for its whole time', async () => {
  const { result } = feedbackFor('  word ');
  await act(() => result.current.copy());
  expect(service.calls).toEqual([['writeClipboard', 'word']]);
  await pass(1000);
  await act(() => result.current.copy());
  // This is 2799 ms after the first copy, whose own timer would have ended the confirmation at
  // 1800. The second copy must have replaced it.
  await pass(1799);
  expect(result.current.copied).toBe(true);
  await pass(1);
  expect(result.current.copied).toBe(false);
});

test('an edit ends the confirmation, unless it brings the copied text', async () => {
  const { result, rerender } = feedbackFor('old');
  // Confirmed while `old` is still shown: the text that arrives next matches and keeps the
  // confirmation.
  act(() => result.current.confirmCopied('new'));
  rerender({ text: 'new' });
  expect(result.current.copied).toBe(true);
  rerender({ text: 'newer' });
  expect(result.current.copied).toBe(false);
});

test('the page copies by itself where the service cannot', async () => {
  isReachable = false;
  const { result } = feedbackFor('word');
  const write = vi
    .spyOn(navigator.clipboard, 'writeText')
    .mockResolvedValueOnce()
    .mockRejectedValueOnce('no');
  await act(() => result.current.copy());
  expect(write).toHaveBeenCalledWith('word');
  expect(result.current.copied).toBe(true);
  // The rejected write must clear the earlier confirmation at once, as no time passes here.
  await act(() => result.current.copy());
  expect(result.current.copied).toBe(false);
});
