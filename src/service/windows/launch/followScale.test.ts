import { afterEach, expect, test, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { followScale } from './followScale.ts';

afterEach(() => void vi.useRealTimers());

test('a desktop with another scale has Orvane begin anew once nothing is busy, unless the old one comes back', () => {
  vi.useFakeTimers();
  const [startAgain, told] = [vi.fn(), [] as Array<(isOther: boolean) => void>];
  let isBusy = true;
  const shell = { followScale: (tell: (isOther: boolean) => void) => void told.push(tell) };
  followScale({ shell, isBusy: () => isBusy, startAgain, logger: silentLogger });
  const [tell] = told;
  const startsAfter = (isOther: boolean) => {
    tell?.(isOther);
    vi.advanceTimersByTime(20_000);
    return startAgain.mock.calls.length;
  };
  expect(startsAfter(true)).toBe(0);
  isBusy = false;
  expect(startsAfter(false)).toBe(0);
  expect(startsAfter(true)).toBe(1);
});
