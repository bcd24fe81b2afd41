import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getDictationErrorActionCount, type ToastOptions } from './toast.ts';
import { ToastStore } from './toastStore.ts';

let store: ToastStore;
beforeEach(() => {
  vi.useFakeTimers();
  store = new ToastStore();
});
afterEach(() => {
  vi.useRealTimers();
});

const shown = () => store.getToasts().map(({ title, isExiting }) => (isExiting ? `${title} leaves` : title));
const error = (options: ToastOptions): ToastOptions => ({ presentation: 'dictation-error', ...options });
const noAction = { label: '', onClick: () => undefined };

test.each<[ToastOptions, duration: number]>([
  [{}, 3500],
  [{ variant: 'destructive' }, 6000],
  [{ variant: 'destructive', duration: 0 }, 0],
  [error({ title: 'a'.repeat(40), description: 'b'.repeat(49) }), 3000],
  [error({ title: 'a'.repeat(40), description: 'b'.repeat(50) }), 4000],
  [error({ description: 'b'.repeat(181) }), 5000],
  [error({ description: 'b'.repeat(181), duration: 8000 }), 8000],
])('a toast with %o lasts %i ms', (options, duration) => {
  store.toast(options);
  expect(store.getToasts()[0]?.duration).toBe(duration);
});

test('a toast goes when its time is over, and plays its exit first', () => {
  store.toast({ title: 'brief', duration: 1000 });
  store.toast({ title: 'lasting', duration: 0 });
  vi.advanceTimersByTime(1000);
  expect(shown()).toEqual(['brief leaves', 'lasting']);
  vi.advanceTimersByTime(200);
  expect(shown()).toEqual(['lasting']);
  vi.advanceTimersByTime(60_000);
  store.dismiss();
  expect(shown()).toEqual(['lasting leaves']);
});

test('a notice that comes again takes the place of the one before, unless each has a button of its own', () => {
  for (const title of ['server gone', 'saved', 'server gone']) store.toast({ title });
  for (const action of ['Undo', 'Undo']) store.toast({ title: 'moved', action });
  expect(shown()).toEqual(['saved', 'server gone', 'moved', 'moved']);
});

test('a toast waits while the pointer is over it, and for a moment after', () => {
  const id = store.toast({ title: 'read', duration: 1000 });
  vi.advanceTimersByTime(700);
  store.pause(id);
  vi.advanceTimersByTime(5000);
  store.resume(id);
  vi.advanceTimersByTime(499);
  expect(shown()).toEqual(['read']);
  vi.advanceTimersByTime(1);
  expect(shown()).toEqual(['read leaves']);
});

test('one with a button waits for its answer while a screen reader is on', async () => {
  store = new ToastStore(async () => true);
  store.toast({ title: 'told' });
  store.toast({ title: 'asked', action: 'Undo' });
  const card = error({ title: 'failed', actions: [noAction] });
  store.toast(card);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shown()).toEqual(['asked', 'failed']);
  expect(store.getToasts().map(({ duration }) => duration)).toEqual([0, 0]);
  store.dismissOutdated();
  expect(shown()).toEqual(['asked leaves', 'failed leaves']);
});

test('what is told of one dictation goes when the next begins', () => {
  store.toast({ title: 'pasted without clean-up', isOfDictation: true });
  store.toast({ title: 'shortcut taken' });
  store.dismissOutdated();
  expect(shown()).toEqual(['pasted without clean-up leaves', 'shortcut taken']);
});

test('a new error card takes the place of the old one at once, and leaves other toasts alone', () => {
  store.toast({ title: 'notice' });
  store.toast(error({ title: 'first', actions: [noAction, noAction] }));
  expect(getDictationErrorActionCount(store.getToasts())).toBe(2);
  store.toast(error({ title: 'second' }));
  expect(shown()).toEqual(['notice', 'second']);
  expect(getDictationErrorActionCount(store.getToasts())).toBe(1);
  store.dismissByPresentation('dictation-error');
  expect(shown()).toEqual(['notice', 'second leaves']);
  vi.advanceTimersByTime(200);
  expect(getDictationErrorActionCount(store.getToasts())).toBe(0);
});
