/*
 * Checks which spaces the reader takes from a hint file and which files it turns down. Each case
 * makes its own file in a temporary folder, which is removed when the test ends.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { readKbSpacesHint } from './kbSpacesHint.ts';

const hint = (spaces: unknown, version: unknown = 1) => JSON.stringify({ version, spaces });

function readAfter(make: (path: string) => unknown) {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-hint-test-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  make(join(folder, 'kb-spaces.json'));
  return readKbSpacesHint(join(folder, 'kb-spaces.json'));
}

// 'work' repeats 'Work' in another case, the overlong slug leaves its entry without a key, and 3
// is no record. An overlong name only becomes null, and 'yes' does not count as private.
it('takes each space that a label could name, once', async () => {
  const long = 'x'.repeat(121);
  const spaces = [
    { slug: 'Work', name: long, private: true, more: 1 },
    { slug: 'work' },
    { id: '7', private: 'yes' },
    { slug: long },
    3,
  ];
  expect(await readAfter((path) => writeFileSync(path, hint(spaces)))).toEqual({
    available: true,
    spaces: [
      { id: null, slug: 'Work', name: null, private: true },
      { id: '7', slug: null, name: null, private: false },
    ],
  });
});

it.each<[string, (path: string) => unknown]>([
  ['no file', () => undefined],
  ['another version', (path) => writeFileSync(path, hint([], '1'))],
  ['too large a file', (path) => writeFileSync(path, hint([]).padEnd(256 * 1024 + 1))],
  ['a pipe', (path) => execFileSync('mkfifo', [path])],
  [
    'a link',
    (path) => {
      // The target is a valid hint, so being a link is the only reason to refuse it.
      writeFileSync(`${path}.real`, hint([]));
      symlinkSync(`${path}.real`, path);
    },
  ],
])('reads %s as no hint', async (_case, make) => {
  expect(await readAfter(make)).toEqual({ available: false, spaces: [] });
});
