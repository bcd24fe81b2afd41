/*
 * Checks the scheduler, the word splitter and the whole transcript card against a fake service.
 * Time is faked, so timers and frames move only when pass is awaited. Most card tests start from
 * dictate, then push what the service would send and compare the last state the card has shown,
 * kept in seen.now.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { deferred } from '../../../../shared/async/deferred.ts';
import type { ResizeResult } from '../../../../shared/bridge/windowRecords.ts';
import { bridge } from '../../../bridge/index.ts';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { createLatestValueScheduler } from './latestValueScheduler.ts';
import { LiveTranscriptCard, NO_TRANSCRIPT } from './liveTranscriptCard.ts';
import { splitTranscriptForShimmer } from './splitTranscriptForShimmer.ts';

const RECORDING = { isRecording: true, isProcessing: false, isAssistantVoice: false };
const AT_REST = { ...RECORDING, isRecording: false };
/**
 * The async form also lets promises settle between timers, which the card's chain of awaited steps
 * needs.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => {
  vi.useFakeTimers();
  // A frame costs 16 ms of fake time, so waiting for frames moves along with pass.
  vi.stubGlobal('requestAnimationFrame', (paint: () => void) => setTimeout(paint, 16));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A recording whose first word is on the open card. */
async function dictate({ isAssistantOpen = false } = {}) {
  const { push, stop } = fakeService();
  // The card's resizeToContent reads resize at each call, so a test can swap in another promise
  // for later resizes.
  const seen = { now: NO_TRANSCRIPT, resize: Promise.resolve<ResizeResult>({ success: true }) };
  const transcript = new LiveTranscriptCard({
    resizeToContent: () => seen.resize,
    isAssistantOpen: () => isAssistantOpen,
    show: (now) => Object.assign(seen, { now }),
  });
  onTestFinished(stop);
  onTestFinished(transcript.listen(bridge));
  // Has to come before the first word: a new recording clears the text, and would wipe a word that
  // was pushed earlier.
  transcript.follow(RECORDING);
  push('onPreviewText', ' One ');
  // Long enough for the entrance to run to its end, after which words flow to the screen.
  await pass(2500);
  return { transcript, push, seen };
}

it('commits the first value at once and the newest one after the interval', async () => {
  const commit = vi.fn();
  const { push } = createLatestValueScheduler(commit, 50);
  // 1 is committed at once, 2 waits, and 3 takes its place before the interval ends, so 2 is never
  // seen.
  for (const value of [1, 2, 3]) push(value);
  expect(commit.mock.calls).toEqual([[1]]);
  await pass(50);
  expect(commit.mock.calls).toEqual([[1], [3]]);
});

// The third row shows that the white space before the active words stays on the settled side,
// while a trailing space is trimmed away.
it.each([
  ['  ', 6, '', ''],
  ['a b c d e f', 6, '', 'a b c d e f'],
  ['a\nb c d e f g ', 6, 'a\n', 'b c d e f g'],
  ['a b', 0, 'a b', ''],
])('splits %j before its last %d words', (text, words, settled, active) => {
  expect(splitTranscriptForShimmer(text, words)).toEqual({ settled, active });
});

it('shows a new line only after the window has grown for it', async () => {
  const { transcript, push, seen } = await dictate();
  // Left unresolved, it stands for a window that is still growing, and the reveal waits for it.
  const grown = deferred<ResizeResult>();
  seen.resize = grown.promise;
  push('onPreviewAppend', ' two ');
  // The revision equals the text being measured, which tells the flow that this height belongs to
  // it.
  void transcript.requestHeight(200, 'One two');
  await pass(1000);
  expect(seen.now).toMatchObject({ text: 'One', measurementText: 'One two', entrancePhase: 'content' });
  grown.resolve({ success: true, changed: true });
  // The time the flow waits after a resize that did change the window.
  await pass(180);
  expect(seen.now.text).toBe('One two');
});

it('keeps up with words that come faster than they are measured', async () => {
  const { push, seen } = await dictate();
  // No height is requested for these words. Each reveal stops waiting for a measurement as soon as
  // a newer word arrives, so the shown number lags behind but keeps moving.
  for (let word = 1; word <= 20; word++) {
    push('onPreviewText', String(word));
    await pass(20);
  }
  expect(Number(seen.now.text)).toBeGreaterThan(10);
  // The last word has no successor to cut its wait short: it takes up to ten frames, about 160 ms.
  await pass(400);
  expect(seen.now.text).toBe('20');
});

it('keeps the final text for four seconds after the pointer has left it', async () => {
  const { transcript, push, seen } = await dictate();
  // The phase is not final yet, so this only sets the flag; the result that follows then starts no
  // countdown.
  transcript.holdFinal(true);
  push('onPreviewResult', { text: 'One.' });
  await pass(10_000);
  transcript.holdFinal(false);
  await pass(3900);
  expect(seen.now).toMatchObject({ open: true, text: 'One.', phase: 'final' });
  // 4400 ms since the pointer left, which covers the 4000 ms of rest and the 320 ms of the exit.
  await pass(500);
  expect(seen.now).toEqual(NO_TRANSCRIPT);
});

it('serves the next dictation without a second entrance', async () => {
  const { transcript, push, seen } = await dictate();
  push('onPreviewResult', { text: 'One.' });
  transcript.follow(AT_REST);
  // The step from rest to recording begins anew, which clears the text and stops the countdown
  // that the result started.
  transcript.follow(RECORDING);
  expect(seen.now).toMatchObject({ text: '', entrancePhase: 'content' });
  // Longer than the four seconds of the final text, so a countdown left running would have closed
  // the card by now.
  await pass(5000);
  push('onPreviewAppend', 'Next');
  await pass(300);
  expect(seen.now).toMatchObject({ open: true, text: 'Next' });
});

it('stays away once collapsed, and comes back with all that was said', async () => {
  const { transcript, push, seen } = await dictate();
  transcript.collapse();
  // A collapsed card still adds to its source but does not open for it, which is why reopening
  // shows both words.
  push('onPreviewAppend', 'two');
  await pass(2500);
  expect(seen.now).toMatchObject({ mounted: false, manuallyCollapsed: true });
  transcript.reopen();
  await pass(2500);
  expect(seen.now).toMatchObject({ open: true, text: 'One two', manuallyCollapsed: false });
});

it('gives way to an error at once, and opens only for the text that its card offers', async () => {
  const { transcript, push, seen } = await dictate();
  transcript.dismissForError();
  push('onPreviewText', 'Late');
  await pass(2500);
  expect(seen.now.mounted).toBe(false);
  // Lifts the suppression that the error set; the late word above could not.
  transcript.showFinalText('Saved');
  await pass(2500);
  expect(seen.now).toMatchObject({ open: true, text: 'Saved' });
});

it('never opens over the assistant', async () => {
  expect((await dictate({ isAssistantOpen: true })).seen.now.claimsWindow).toBe(false);
});
