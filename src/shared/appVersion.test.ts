import { expect, test } from 'vitest';
import { compareAppVersions, isCanonicalAppVersion } from './appVersion.ts';

test('a version is three plain numbers', () => {
  expect(isCanonicalAppVersion('1.10.0')).toBe(true);
  for (const other of ['01.2.3', 'v1.2.3', '1.2.3.4', '1.2.3-beta', `1.2.${2 ** 53}`, 3]) {
    expect(isCanonicalAppVersion(other)).toBe(false);
  }
});

test.each([
  ['1.10.0', '1.9.9', 1],
  ['1.2.3', '2.0.0', -1],
  ['1.2.3', '1.2.3', 0],
  ['beta', '0.0.1', -1],
  ['0.0.1', 'beta', 1],
  ['beta', 'alpha', 0],
])('%s against %s is %i', (first, second, order) => {
  expect(Math.sign(compareAppVersions(first, second))).toBe(order);
});
