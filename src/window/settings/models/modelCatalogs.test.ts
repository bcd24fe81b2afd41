/*
 * Pins down the names and order of the speech catalogue, how pinned models join a shortlist, and
 * how sizes and remaining times are rounded for display.
 */
import { expect, it } from 'vitest';
import { buildLocalSpeechCatalog, shortlistModels } from './modelCatalogs.ts';
import { formatDecimalSize, formatModelSize, roundEtaUnit } from './modelSizes.ts';

it('lists the speech models under their short names, the Whisper ones last', () => {
  expect(buildLocalSpeechCatalog().map(({ name }) => name)).toEqual([
    ...[
      'Selvara',
      'Parakeet TDT',
      'Parakeet Unified EN',
      'Nemotron 3.5 Streaming',
      'Nemotron Speech Streaming EN',
      'Cohere Transcribe 2B',
    ],
    ...['Base', 'Tiny', 'Small', 'Medium', 'Large', 'Turbo'].map((size) => `Whisper ${size}`),
  ]);
});

it('puts pinned models before a shortlist, unless it names them', () => {
  // '' and 'gone' match no catalogue entry and drop out, 'small' keeps its place in the order, so
  // 'tiny' alone moves to the front.
  const shortlist = shortlistModels(
    buildLocalSpeechCatalog(),
    ['base', 'small'],
    ['small', '', 'gone', 'tiny'],
  );
  expect(shortlist.map(({ id }) => id)).toEqual(['tiny', 'base', 'small']);
});

it('writes sizes and remaining times for reading', () => {
  expect(['0.73GB', '6.6 MB', '2.49GB', '5.0GB', '19.6GB', '1 TB'].map(formatModelSize)).toEqual([
    '730 MB',
    '7 MB',
    '2.49 GB',
    '5 GB',
    '19.6 GB',
    '1 TB',
  ]);
  expect([999.6e6, 1e9, 12.4e9].map(formatDecimalSize)).toEqual(['1000 MB', '1.0 GB', '12 GB']);
  // 57 rounds to 55 and 58 to 60, which turns into a minute; 0 is lifted to the minimum of 5.
  expect([0, 57, 58, 90].map(roundEtaUnit).map(({ value, unit }) => value + unit)).toEqual([
    '5s',
    '55s',
    '1min',
    '2min',
  ]);
});
