/*
 * Runs pickWordList on real files in a temporary folder, with a stub in place of the dialog, and
 * compares its whole answer for a readable, an oversized, a missing and an unpicked file.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { silentLogger as logger } from '../../../shared/logger.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { pickWordList } from './pickWordList.ts';

const folder = mkdtempSync(join(tmpdir(), 'orvane-words-'));
afterAll(() => rmSync(folder, { recursive: true }));
// In Latin-1 the ü is the single byte FC, which is not valid UTF-8, so decodeText has to recognise
// the encoding.
writeFileSync(join(folder, 'western.csv'), Buffer.from('Zürich, Åse', 'latin1'));
// 2 << 20 is 2,097,152 bytes.
writeFileSync(join(folder, 'film.txt'), Buffer.alloc(2 << 20));

it.each([
  ['western.csv', { text: 'Zürich, Åse' }],
  ['film.txt', { messageKey: 'dictionary.importFileTooLarge' }],
  ['gone.txt', { messageKey: 'dictionary.importFileFailed' }],
  [null, {}],
])('whoever picks %s for the dictionary gets %j', async (name, answer) => {
  const open = async () => (name === null ? null : [join(folder, name)]);
  const needs = { shell: { dialogs: { open } }, translate: (key: string) => key, logger };
  expect(await pickWordList(needs, {} as ShellWindow)).toEqual(answer);
});
