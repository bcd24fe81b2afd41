import { expect, test } from 'vitest';
import { madeNote } from '../../../shared/notes/testing/madeNote.ts';
import { i18n } from '../../settings/index.ts';
import { buildActionMaterial, hasActionMaterial, isSummaryStale, lacksSummary } from './actionMaterial.ts';

const build = (content: string, transcript: string | null) =>
  buildActionMaterial(
    {
      ...{ content, transcript, created_at: '2026-11-19 09:00:00' },
      participants: '[{"email":"ada@home.test","displayName":"Ada","self":true}]',
    },
    { speaker_0: 'Ana' },
    i18n.t,
  );

test('a meeting’s material names its speakers, its day and who the user is', () => {
  const { material, ...rest } = build(
    'Mine',
    JSON.stringify([{ text: 'Hello', source: 'system', speaker: 'speaker_0' }]),
  );
  expect(material).toMatch(
    /^Mine\n\n## Meeting Context\n.*"You" is the user.*\nThe user is Ada <ada@home.test>.\n\n## Meeting Transcript of Thursday, November 19, 2026\nAna: Hello$/,
  );
  expect(rest).toMatchObject({ isMeetingNote: true, knownPeople: [{ name: 'Ada' }, { name: 'Ana' }] });
});

test('a transcript of plain text goes as it is, and makes no meeting', () => {
  expect(build(' ', 'just words')).toMatchObject({
    material: '## Meeting Transcript of Thursday, November 19, 2026\njust words',
    isMeetingNote: false,
  });
});

test('a recording in which nothing was said is nothing to write a summary of', () => {
  const transcripts = [null, '[]', 'words'];
  expect(transcripts.map((transcript) => hasActionMaterial({ content: ' ', transcript }))).toEqual([
    false,
    false,
    true,
  ]);
});

test.each([
  ['[{"text":"Hello"}]', null, true],
  ['[{"text":"Hello"}]', 'Summary', false],
  ['Hello', null, false],
  ['[]', null, false],
])(
  'a note with the transcript %j and the summary %j gets the offer of one: %s',
  (transcript, summary, lacks) => {
    expect(lacksSummary({ transcript, enhanced_content: summary })).toBe(lacks);
  },
);

test('a summary is stale once its note has changed', () => {
  const { contentHash } = build('abc', null);
  const withText = (content: string) =>
    madeNote({ id: 1, content, enhanced_content: 'Summary', enhanced_at_content_hash: contentHash });
  expect([contentHash, isSummaryStale(withText('abc')), isSummaryStale(withText('abd'))]).toEqual([
    '4-abc\n',
    false,
    true,
  ]);
});
