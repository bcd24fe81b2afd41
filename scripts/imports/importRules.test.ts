/*
 * Pins down which imports the rules let through and the exact reason given for the others, then
 * checks the search for circles on a small graph. The paths are made up: whyRefused reads only the
 * strings, so no such file has to exist.
 */
import { expect, test } from 'vitest';
import { findCircles, whyRefused } from './importRules.ts';

test.each([
  ['service/main/startApp.ts', 'service/speech/createSpeech.ts', null],
  ['service/speech/a.ts', 'service/storage/b.ts', null],
  ['service/storage/a.ts', 'service/speech/b.ts', 'that runs upwards'],
  ['service/core/log/a.ts', 'service/storage/b.ts', 'that runs upwards'],
  ['service/io/a.ts', 'service/main/b.ts', 'that runs upwards'],
  ['service/stray/a.ts', 'service/core/b.ts', 'its folder is on no floor of the service'],
  ['service/text/a.ts', 'shell/x11/b.ts', 'the shell has one interface'],
  ['service/text/a.ts', 'service/text/testing/b.ts', 'only tests may use that'],
  ['shared/a.ts', 'window/b.ts', 'shared does not load window'],
  ['engines/a.ts', 'service/core/processes/ports.ts', 'engines does not load service'],
  ['window/notes/a.ts', 'window/ui/kit/toasts/index.ts', null],
  ['window/notes/a.ts', 'window/ui/notes/B.tsx', 'logic imports no view'],
  ['window/ui/kit/A.tsx', 'window/ui/pill/B.tsx', 'the kit imports no view'],
])('%s importing %s: %s', (from, to, reason) => {
  expect(whyRefused(from, to)).toBe(reason);
});

// From a, the walk finishes d by way of b and skips it under c. Then e leads back to c, and the
// path a, c, e is cut to start at c.
test('a circle is found, and two ways to one file are none', () => {
  const imports = { a: ['b', 'c'], b: ['d'], c: ['d', 'e'], d: [], e: ['c'] };
  expect(findCircles(new Map(Object.entries(imports)))).toEqual([['c', 'e', 'c']]);
});
