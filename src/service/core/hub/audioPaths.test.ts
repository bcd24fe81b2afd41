/*
 * Checks which audio paths AudioPaths lets through, against real files and links in a temporary
 * folder. Each test gets a fresh tree with one allowed folder, data, reached through a link, and
 * two others beside it that are not allowed. A path is asked for, and the answer must be the file
 * with all links followed, or null. Approvals live in the AudioPaths object, so a new one for each
 * test keeps them apart.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { AudioPaths } from './audioPaths.ts';

let root: string;
let paths: AudioPaths;
const at = (...names: string[]) => join(root, ...names);

beforeEach(() => {
  // The temporary folder may itself lie behind a link. Without following it here, the expected
  // paths would differ from the resolved ones.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'audio-paths-')));
  for (const folder of ['data', 'data-old', 'music']) {
    mkdirSync(at(folder));
    writeFileSync(at(folder, 'call.wav'), 'audio');
  }
  symlinkSync(at('music', 'call.wav'), at('data', 'way-out.wav'));
  symlinkSync(at('data'), at('shortcut'));
  // The application knows its own folder by a link, as macOS does with its temporary folder.
  paths = new AudioPaths([at('shortcut'), at('missing')]);
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

// The second column is what is asked for below the root, the third the file expected, or null.
// data-old/call.wav begins with data but not with data and a separator, so it stays out.
test.each([
  ['a file of an allowed folder', 'data/call.wav', 'data/call.wav'],
  ['the same file by a link to the folder', 'shortcut/call.wav', 'data/call.wav'],
  ['the allowed folder itself', 'data', 'data'],
  ['a link that leads out of an allowed folder', 'data/way-out.wav', null],
  ['a way out by dots', 'data/../music/call.wav', null],
  ['a folder whose name only begins like an allowed one', 'data-old/call.wav', null],
])('%s', (_what, asked, answered) => {
  const path = answered === null ? null : at(answered);
  expect(paths.resolveAllowedAudioPath(`${root}/${asked}`)).toBe(path);
  // The path is put together as text because join would fold the dots away before the code under
  // test sees them.
  expect(paths.resolveAllowedAudioPath(`${relative(process.cwd(), root)}/${asked}`)).toBe(path);
});

test('a file that the user chose is allowed by every name, its neighbours are not', () => {
  writeFileSync(at('music', 'other.wav'), 'audio');
  for (const useless of ['', null, 7, at('music', 'gone.wav')]) paths.approveAudioPath(useless);
  // Approving the link stores its target, music/call.wav, which is why that name is allowed next.
  paths.approveAudioPath(at('data', 'way-out.wav'));
  expect(paths.resolveAllowedAudioPath(at('music', 'call.wav'))).toBe(at('music', 'call.wav'));
  expect(paths.resolveAllowedAudioPath(at('music', 'other.wav'))).toBeNull();
});

test('a file that is gone fails, approved or not', () => {
  paths.approveAudioPath(at('music', 'call.wav'));
  rmSync(at('music', 'call.wav'));
  expect(() => paths.resolveAllowedAudioPath(at('music', 'call.wav'))).toThrow('ENOENT');
});
