/*
 * Checks that each supported encoding is told apart by its bytes alone.
 */
import { expect, it } from 'vitest';
import { decodeText } from './decodeText.ts';

// The cut-off text stays UTF-8 because its first `Ü` is whole; the last row has no whole letter
// beyond ASCII.
it.each([
  ['UTF-8', Buffer.from('Übung, Größe'), 'Übung, Größe'],
  ['UTF-8 with its mark', Buffer.from('\uFEFFÜbung'), 'Übung'],
  ['UTF-8 that was cut off', Buffer.from('Übung ü').subarray(0, -1), 'Übung \uFFFD'],
  ['UTF-16', Buffer.from('\uFEFFÜbung', 'utf16le'), 'Übung'],
  ['UTF-16, the other way round', Buffer.from('\uFEFFÜbung', 'utf16le').swap16(), 'Übung'],
  ['the code page of Western Windows', Buffer.from('\xDCbung \x80', 'latin1'), 'Übung €'],
])('reads %s', (_name, bytes, text) => expect(decodeText(bytes)).toBe(text));
