import { expect, it } from 'vitest';
import {
  buildTranscriptionContext,
  type ContextSources,
  nameFromEmail,
  personName,
} from './transcriptionContext.ts';

it.each([
  [' Lee,  Ann Marie', 'Ann Marie Lee'],
  ['van Dijk, Bo', 'van Dijk, Bo'],
  ...['Speaker 2', 'remote_speaker_0', 'Unknown', 'Me', '42', 'a@b.test', 'x'.repeat(61)].map((label) => [
    label,
    null,
  ]),
])('reads the name "%s" as %s', (value, name) => expect(personName(value)).toBe(name));

it.each([
  ['ann.m_lee@a.test', 'Ann M Lee'],
  ...['ann@a.test', 'a.lee@a.test', 'ann.lee2@a.test', 'sales.team@a.test'].map((address) => [address, null]),
])('reads the address %s as %s', (address, name) => expect(nameFromEmail(address)).toBe(name));

it.each<[ContextSources, string | null]>([
  [{ note: { title: 'Misheard', auto_title: 'Misheard' } }, null],
  [{ note: { title: 'Typed', auto_title: 'Misheard' } }, 'Typed'],
  [{ note: { title: 'Typed', auto_title: 'Misheard' }, event: { summary: 'Sync 9:30' } }, 'Sync 9:30'],
  [{ note: { title: 'Meeting Mar 3, 9:30', calendar_event_id: 'e' } }, null],
  [{ note: {}, event: { summary: `${'a'.repeat(90)} ${'b'.repeat(30)}` } }, 'a'.repeat(90)],
  [{ note: {}, event: { summary: '会'.repeat(120) } }, '会'.repeat(100)],
])('takes only a title that a person wrote (%#)', (sources, title) =>
  expect(buildTranscriptionContext(sources).title).toBe(title),
);

it('names everything once, and drops terms and then invitees to fit', () => {
  const sources = {
    note: {
      participants: JSON.stringify([
        { email: 'BO@a.test' },
        { email: 'di.ng@a.test' },
        { displayName: 'ann' },
      ]),
    },
    event: { summary: 'Launch' },
    mappings: [
      { speaker_id: 'speaker_10', display_name: 'Cy' },
      { speaker_id: 'speaker_2', display_name: 'Ann' },
    ],
    profiles: [{ display_name: 'Bo Berg', email: 'bo@a.test' }],
    dictionary: ['launch', 'Orvane', 'Kubernetes'],
  };
  const texts = [400, 45, 26].map((maxChars) => buildTranscriptionContext({ ...sources, maxChars }).text);
  expect(texts).toEqual([
    'Launch. Ann, Cy, Bo Berg, Di Ng. Orvane, Kubernetes.',
    'Launch. Ann, Cy, Bo Berg, Di Ng. Orvane.',
    'Launch. Ann, Cy, Bo Berg.',
  ]);
});
