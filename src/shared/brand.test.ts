/*
 * Checks that `readBrandEnv` finds prefixed names, so the plain `CACHE_ROOT` is missed, and keeps
 * a lone space as a value.
 */
import { expect, it } from 'vitest';
import { readBrandEnv } from './brand.ts';

it('reads a variable of the product from the table it is given, unchanged', () => {
  const env = { ORVANE_CHANNEL: '', ORVANE_API_URL: ' ', CACHE_ROOT: '/x' };
  expect(['CHANNEL', 'API_URL', 'CACHE_ROOT'].map((suffix) => readBrandEnv(suffix, env))).toEqual([
    undefined,
    ' ',
    undefined,
  ]);
});
