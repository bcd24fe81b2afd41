import { expect, test } from 'vitest';
import { cutIntoPieces, PieceJoiner } from './pieces.ts';
import { createWire } from './wire.ts';

const { toText, fromText } = createWire({
  encode: (bytes) => Buffer.from(bytes).toString('base64'),
  decode: (text) => new Uint8Array(Buffer.from(text, 'base64')),
});

test.each([
  ['bytes deep inside records and lists', { parts: [{ audio: new Uint8Array([0, 1, 255]) }], id: 7 }],
  ['nothing and null side by side in a list', [undefined, null, 'x', undefined]],
  ['numbers that JSON does not know', { level: Number.NaN, peaks: [Infinity, -Infinity, -1.5] }],
  ['texts that look like marks', ['\u007f', '\u007fb', '\u007fbAAAA', 'a\u007f']],
  ['broken surrogate pairs and control characters', '\ud83d \u0000 \u2028'],
  ['a field named like a prototype', JSON.parse('{"__proto__":{"a":1},"b":null}')],
])('%s arrive as they were sent', (_what, value) => {
  expect(fromText(toText(value))).toStrictEqual(value);
});

test('sends just the part of a buffer that a view shows, and leaves the sent value alone', () => {
  const samples = new Int16Array([1, 2, 3, 4]).subarray(1, 3);
  const sent = { samples, name: undefined };
  expect(fromText(toText(sent))).toEqual({ samples: new Uint8Array([2, 0, 3, 0]) });
  expect(sent.samples).toBe(samples);
});

test('joins long texts whose pieces mix, and never cuts a character in two', () => {
  const first = cutIntoPieces('ab😀cd😀', 1, 3);
  const second = cutIntoPieces('1234567', 2, 3);
  expect(first.every((piece) => piece.isWellFormed())).toBe(true);
  const joiner = new PieceJoiner();
  const mixed = [first[0], second[0], second[1], first[1], '{"short":1}', second[2], ...first.slice(2)];
  const whole = mixed.map((piece) => joiner.add(piece ?? '')).filter((text) => text !== null);
  expect(whole).toEqual(['{"short":1}', '1234567', 'ab😀cd😀']);
});

test('drops the rest of a text whose beginning went to an earlier document', () => {
  const pieces = cutIntoPieces('123456789', 1, 3);
  const joiner = new PieceJoiner();
  expect(pieces.slice(1).map((piece) => joiner.add(piece))).toEqual([null, null]);
});
