/*
 * Pins down how saved-key placeholders are recognised, which address each may go to, and that
 * slots never share a save channel.
 */
import { describe, expect, it } from 'vitest';
import {
  isSavedKeyPlaceholder,
  keyForAddress,
  parseSavedKeyPlaceholder,
  SECRET_SLOTS,
  saveChannelOf,
} from './secretSlots.ts';

describe('saved-key placeholders', () => {
  // Being a placeholder and naming a known slot are separate answers: `OpenAI` has the prefix but
  // fails the case-sensitive lookup.
  it.each([
    ['orvane-saved-key:openai', true, 'openai'],
    ['  orvane-saved-key:corti-client-secret\n', true, 'corti-client-secret'],
    ['orvane-saved-key:cleanup-custom@one.example', true, 'cleanup-custom'],
    ['orvane-saved-key:OpenAI', true, null],
    ['orvane-saved-key:', true, null],
    ['orvane-saved-key:toString', true, null],
    ['sk-123', false, null],
    ['', false, null],
    [undefined, false, null],
  ])('%j: placeholder %s, slot %s', (value, isPlaceholder, slot) => {
    expect([isSavedKeyPlaceholder(value), parseSavedKeyPlaceholder(value)]).toEqual([isPlaceholder, slot]);
  });
});

// Scheme, port and letter case don't count, only the host. An empty address has none, so the key
// is withheld.
it.each([
  ['one.example/v1', true],
  ['http://One.example:8080', true],
  ['https://one.example.org', false],
  ['', false],
])('a key saved for one.example goes to "%s": %s', (address, goes) => {
  const saved = 'orvane-saved-key:cleanup-custom@one.example';
  const keys = [saved, 'orvane-saved-key:openai', 'typed@one.example'];
  expect(keys.map((key) => keyForAddress(key, address) === key)).toEqual([goes, true, true]);
});

it('gives each slot a channel of its own', () => {
  const channels = SECRET_SLOTS.map(saveChannelOf);
  // Eleven provider keys, five custom endpoints and three extra slots; adding a slot changes this
  // number.
  expect(new Set(channels).size).toBe(19);
  expect(channels).toContain('save-corti-client-secret');
});
