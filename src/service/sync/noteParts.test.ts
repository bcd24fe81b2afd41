import { expect, it } from 'vitest';
import type { Fields } from '../../shared/looseJson.ts';
import { joinVersions } from './noteParts.ts';

const people = (...names: string[]) => JSON.stringify(names.map((displayName) => ({ displayName })));

const COMMON = {
  title: 'Plan',
  content: 'a\n\nb',
  enhancedContent: 'In short',
  enhancedAtContentHash: '9-a',
  transcript: null,
  transcriptMeta: null,
  speakers: [
    { id: 's1', name: 'Ann', source: null },
    { id: 's2', name: 'Bo', source: null },
  ],
  participants: people('Ann', 'Bo'),
  folderId: 'work',
  folderName: 'Work',
  deletedAt: null,
};
const line = (timestamp: number, text: string) => ({
  text,
  source: 'mic',
  timestamp,
  endTimestamp: timestamp + 1,
  speakerLocked: false,
});

const REBUILT = JSON.stringify([line(1.2, 'Koval')]);

it.each<[what: string, winner: Fields, loser: Fields, joined: Fields, lost: string[]]>([
  [
    'paragraphs of one text',
    { content: 'a!\n\nb' },
    { content: 'a\n\nb\n\nc' },
    { content: 'a!\n\nb\n\nc' },
    [],
  ],
  [
    'one paragraph that both changed',
    { content: 'a\n\nb1' },
    { content: 'a\n\nb2' },
    { content: 'a\n\nb1' },
    ['content'],
  ],
  [
    'a title and a folder',
    { title: 'Budget' },
    { folderId: 'home', folderName: 'Home' },
    { title: 'Budget', folderId: 'home', folderName: 'Home' },
    [],
  ],
  ['two titles', { title: 'Budget' }, { title: 'Costs' }, { title: 'Budget' }, ['title']],
  [
    'a made title and a typed one',
    { title: 'Talk', autoTitle: 'Talk' },
    { title: 'Ann' },
    { title: 'Ann', autoTitle: null },
    [],
  ],
  [
    'a summary that was made anew and a corrected one',
    { enhancedContent: 'Anew', enhancedAtContentHash: '9-b' },
    { enhancedContent: 'In short.' },
    { enhancedContent: 'Anew', enhancedAtContentHash: '9-b' },
    ['enhanced_content'],
  ],
  [
    'corrections of two lines, and names of two speakers',
    {
      transcript: JSON.stringify([line(1, 'Koval'), line(2, 'fourteen')]),
      speakers: [COMMON.speakers[0], { id: 's2', name: 'Bob', source: null }],
    },
    {
      transcript: JSON.stringify([line(1, 'Kowal'), line(2, 'fort teen')]),
      speakers: [{ id: 's1', name: 'Anna', source: null }, COMMON.speakers[1]],
    },
    {
      transcript: JSON.stringify([line(1, 'Kowal'), line(2, 'fourteen')]),
      speakers: [
        { id: 's1', name: 'Anna', source: null },
        { id: 's2', name: 'Bob', source: null },
      ],
    },
    [],
  ],
  [
    'pins beside two transcripts of which a pass has written one anew',
    { transcript: REBUILT, transcriptMeta: '{"pins":[4]}', audioDurationSeconds: 9 },
    { transcript: JSON.stringify([line(1, 'Kowal')]), transcriptMeta: '{"pins":[2]}' },
    { transcript: REBUILT, transcriptMeta: '{"pins":[4,2]}', audioDurationSeconds: 9 },
    ['transcript'],
  ],
  [
    'people who came or went, and how many speak',
    { participants: people('Ann', 'Bo', 'Cy'), expectedSpeakerCount: 4 },
    { participants: people('Bo', 'Di') },
    { participants: people('Bo', 'Cy', 'Di'), expectedSpeakerCount: 4 },
    [],
  ],
])('joins %s', (_what, winner, loser, joined, lost) => {
  const common = { ...COMMON, transcript: JSON.stringify([line(1, 'Koval'), line(2, 'fort teen')]) };
  const version = joinVersions(common, { ...common, ...winner }, { ...common, ...loser });
  expect(version).toEqual({ payload: { ...common, ...joined }, joined: expect.any(Array), lost });
});
