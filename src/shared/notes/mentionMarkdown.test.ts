import { expect, it } from 'vitest';
import { buildMentionMarkdown, parseMentionEmail, tagActionItemOwners } from './mentionMarkdown.ts';

it('writes a link that no name or address can break out of, and reads the address back', () => {
  expect(buildMentionMarkdown({ name: '[Ann]\nLee', email: 'a(1)@x.org' })).toBe(
    '[@Ann Lee](mention:a%281%29%40x.org)',
  );
  const targets = ['mention:a%281%29%40x.org', 'mention:Ann%20Lee', 'mention:%E0%40', 'mailto:a@x.org'];
  expect(targets.map(parseMentionEmail)).toEqual(['a(1)@x.org', null, null, null]);
});

const PEOPLE = ['Ann Lee', 'Ann Moore', 'Bob Stone', 'Andé'].map((name) => ({ name, email: null }));
const [LEE, , BOB, ANDE] = PEOPLE.map(buildMentionMarkdown);

it.each([
  ['- [ ] Send it — Bob', `- [ ] Send it — ${BOB}`],
  ['  * [x] Send it - @ann lee AND Bob.  ', `  * [x] Send it - ${LEE}, ${BOB}`],
  ['- [ ] Send it – Andé', `- [ ] Send it – ${ANDE}`],
  ['- [ ] Send it — Ann'],
  ['- [ ] Send it — Bob & Carl'],
  ['- Send it — Bob'],
  [`- [ ] Ask ${LEE} — Bob`],
])('tags the owners of "%s"', (line, tagged = line) => {
  expect(tagActionItemOwners(`## Tasks\n${line}\n`, PEOPLE)).toBe(`## Tasks\n${tagged}\n`);
});
