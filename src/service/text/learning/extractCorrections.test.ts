/*
 * Tables of a pasted text, what its field holds later and the words to be learned from the
 * difference. They follow the stages of `extractCorrections`: finding the edited place, pairing
 * old words with new ones, then dropping pairs that are no spelling correction. The last table
 * adds how the words were heard and what the engine knows.
 */
import { expect, it } from 'vitest';
import { extractCorrections } from './extractCorrections.ts';

/**
 * Makes a field longer than 1.5 times the pasted text, so that it is searched for the place
 * instead of compared whole. For the 19 characters of "send the recipt now" that begins at 29.
 */
const LONG = 'All that was written here before, and there was a lot of it.';

// Each refusal has its own reason. "big cats eat small fish" gets 3 pairs for 5 words, more than
// half, so it counts as rewritten. In "violet lamps" the pair is the last old and first new word,
// "lamps" and "vilet", which differ in 5 of 5 letters, over 0.65. "ID" is shorter than 3 letters,
// and "14:50" has none.
it.each<[string, string, string[]]>([
  ['we need to accomodate them', 'we need to accommodate them', ['accommodate']],
  ['the film is hydro phobic indeed', 'the film is hydrophobic indeed', ['hydrophobic']],
  ['please accomodate the guests', 'please accommodate the guests and more', ['accommodate']],
  ['accomodate one, accomodate two', 'accommodate one, Accommodate two', ['accommodate']],
  ['ask kubernetis first', 'ask “Kubernetes”, first', ['Kubernetes']],
  ['मुझे हिंदि पसंद है', 'मुझे हिंदी पसंद है', ['हिंदी']],
  // in a longer field
  ['send the recipt now', `${LONG} send the receipt now ${LONG} send the receipt now`, ['receipt']],
  ['send the recipt now', `${LONG} send the recipt now`, []],
  ['we meet at 14:30', 'we meet at 14:50', []],
  // something else was said, or nothing changed but the case
  ['soft violet lamps glow', 'soft vilet lamp glow', []],
  ['big cats eat small fish', 'tiny cats ate small fishes', []],
  ['we use an ad here', 'we use an ID here', []],
  ['the blue car', 'the red car', []],
  ['a colour', 'a Colour', []],
  ['any text', '', []],
  ['', 'any text', []],
])('learns from %j becoming %j: %j', (pasted, field, expected) => {
  expect(extractCorrections(pasted, field, [])).toEqual(expected);
});

it.each<[string, string, string[]]>([
  ['the first', 'send the receipt now. send the recipt now.', ['receipt']],
  ['the last', 'send the recipt now. send the receipt now. Thanks', ['receipt']],
  ['neither', 'send the recipt now. send the recipt now. send the receipt', []],
])('learns from the edited one of two equal sentences: %s', (_, field, expected) => {
  // Two equal copies: an edit leaves one fewer, and the first character that differs tells which
  // was changed. In the first row that is index 12, so the copy at 0 is taken; in the second it is
  // 33, so the copy at 21.
  const first = 'send the recipt now. send the recipt now.';
  expect(extractCorrections('send the recipt now.', field, [], first)).toEqual(expected);
});

it('learns nothing from what is typed in front of the text', () => {
  const field = 'Martin and the others say thanks, Marcus.';
  expect(extractCorrections('thanks, Marcus.', field, [], 'thanks, Marcus.')).toEqual([]);
});

it.each([
  ['aGood morning everybody.', 'aGood morning everybody. s'],
  [`${LONG} HelloGood morning everybody.`, `${LONG} HelloGood morning everyone.`],
  ['Good morning everybody.tomorrow', 'Good morning everybody.tomorrow we'],
])('learns no word that the text was pasted against: %s', (first, field) => {
  // Only the joined words are ruled out; whether another word is learned is left open here.
  expect(extractCorrections('Good morning everybody.', field, [], first)).not.toContainEqual(
    expect.stringMatching(/good|tomorrow/i),
  );
});

it('learns no word that it knows', () => {
  // The taught word has a capital and the field has none: they are compared in lower case.
  expect(extractCorrections('the film is hydro phobic', 'the film is hydrophobic', ['Hydrophobic'])).toEqual(
    [],
  );
});

it('is not held up by a line that is drawn of signs', () => {
  // The dashes hold no blank, so the whole line up to "x" is one word, and the sentence is found
  // right behind it.
  const field = `Title${'-'.repeat(100_000)}x send the receipt now`;
  expect(extractCorrections('send the recipt now', field, [])).toEqual(['receipt']);
});

/**
 * The case counts. "bill" in lower case is refused at once, while "Katherine" is known only with
 * its capital and is still learned when it sounds like the word it replaces.
 */
const KNOWN = new Set('bill Bill Tuesday Thursday Catherine Katherine titles chain Sarah'.split(' '));

it.each<[string, string, string[]]>([
  ['Pay the pill', 'Pay the bill', []],
  ['We meet on Tuesday', 'We meet on Thursday', []],
  ['Order the tiles', 'Order the titles', []],
  ['Ask Sarah today', 'Ask Zara today', ['Zara']],
  ['Ask Catherine today', 'Ask Katherine today', ['Katherine']],
  ['Dear Mr. Branigan', 'Dear Mr. Brannigan', ['Brannigan']],
  ['Ask Astrofski today', 'Ask Ostrowski today', ['Ostrowski']],
  ['Ask Mueller today', 'Ask Miller today', []],
])('learns of "%s" becoming "%s" what the engine cannot know: %j', (pasted, field, expected) => {
  // Only "Mueller" was heard surely, so changing it is taken for a change of mind.
  const words = pasted.split(' ').map((word) => [word, word === 'Mueller' ? 0.9 : 0.5] as const);
  const heard = { words, language: 'en', knowsAssistant: true, decidedBy: [] };
  expect(extractCorrections(pasted, field, [], '', { heard, known: KNOWN })).toEqual(expected);
});
