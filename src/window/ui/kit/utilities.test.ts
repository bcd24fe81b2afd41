import { expect, test, vi } from 'vitest';
import { i18n } from '../../settings/i18n.ts';
import { withUtm } from './externalLinks.ts';
import { createScrollFollowController } from './scrolling/scrollFollow.ts';
import { SecureCache } from './secureCache.ts';
import { formatAmount, formatBytes, formatMmSs } from './texts/amounts.ts';

test.each([
  [1536, '1.5 KB'],
  [1, '1 byte'],
  [1_048_575, '1024 KB'],
  [3 * 1024 ** 3, '3 GB'],
  [0, '0 bytes'],
  [Number.NaN, '0 bytes'],
])('%d bytes read %s', (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text);
});

test('an amount has the decimal mark and the unit of the interface’s language', async () => {
  await i18n.changeLanguage('fr');
  expect(formatBytes(1536)).toBe('1,5\u202fko');
  await i18n.changeLanguage('en');
});

test.each([
  [59.9, '00:59'],
  [3600, '60:00'],
  [-5, '00:00'],
])('%d seconds read %s', (seconds, text) => {
  expect(formatMmSs(seconds)).toBe(text);
});

test.each([
  [1999, ' eur ', 19.99, 'EUR'],
  [1999, 'EURO', 19.99, 'USD'],
  [Number.NaN, '', 0, 'USD'],
])('%d cents of "%s" are %d %s', (cents, code, amount, currency) => {
  expect(formatAmount(cents, code)).toBe(amount.toLocaleString(undefined, { style: 'currency', currency }));
});

test.each([
  [
    'https://a.test/keys?x=1',
    'https://a.test/keys?x=1&utm_source=orvane&utm_medium=app&utm_campaign=api_key',
  ],
  ['https://a.test/?utm_source=mail', 'https://a.test/?utm_source=mail'],
  ['mailto:a@b.test', 'mailto:a@b.test'],
  ['no address', 'no address'],
])('the link %s becomes %s', (url, marked) => {
  expect(withUtm(url, 'api_key')).toBe(marked);
});

test('a list lets go of a reader who scrolls up, and follows again from the very bottom', () => {
  const controller = createScrollFollowController({ nearBottomThreshold: 40 });
  const at = (distance: number) =>
    controller.update({ scrollHeight: 1000, clientHeight: 200, scrollTop: 800 - distance });
  expect([at(40), at(41), at(10)]).toEqual([true, false, true]);
  controller.leaveBottom();
  expect([at(0), at(10), at(2), at(1), at(30)]).toEqual([false, false, false, true, true]);
  controller.leaveBottom();
  controller.follow();
  expect(controller.isFollowing()).toBe(true);
});

test('a cached value is gone a moment after its time', () => {
  vi.useFakeTimers();
  const cache = new SecureCache<string>(1000);
  const stop = cache.startAutoCleanup(5000);
  cache.set('read', 'a');
  cache.set('forgotten', 'b');
  vi.advanceTimersByTime(1000);
  expect(cache.get('read')).toBe('a');
  vi.advanceTimersByTime(1);
  expect([cache.has('read'), cache.size]).toEqual([false, 1]);
  vi.advanceTimersByTime(5000);
  expect(cache.size).toBe(0);
  stop();
  vi.useRealTimers();
});
