/*
 * Tests the exports from the channel call down to the written file. A fake hub takes the
 * registered handlers, a fake save dialog records the proposed name and returns a path in the test
 * folder, and the notes come from a test database. The cases then read the file back and check
 * times, labels, names, links and failures. The last table tests the conversion of Markdown to
 * plain text by itself.
 */
import { readdirSync, readFileSync, readlinkSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { parseSync } from 'subtitle';
import { expect, it } from 'vitest';
import type { MeetingAudioMeta } from '../../../shared/meetings/audioMeta.ts';
import type { StoredSegment } from '../../../shared/transcripts/transcriptEntries.ts';
import type { SaveDialog } from '../../../shell/index.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { translate } from '../../core/i18nMain.ts';
import { storageTestBed } from '../../storage/testing/storageTestBed.ts';
import { registerExportChannels } from './exportChannels.ts';
import { markdownToText } from './markdownToText.ts';

const bed = storageTestBed();
/**
 * A clock time in milliseconds. The transcripts below mix such times with small ones, which are
 * seconds from the beginning.
 */
const EPOCH = 1_800_000_000_000;

/**
 * Saves one note with the given transcript and registers the channels anew. Text is stored as it
 * is, segments as JSON.
 */
function setUp(
  transcript: StoredSegment[] | string,
  {
    type = 'meeting',
    title = 'Talk',
    chosen = 'out' as string | null,
    audio = null as MeetingAudioMeta | null,
  } = {},
) {
  const { hub, call } = fakeHub();
  const proposed: string[] = [];
  // Stands in for the dialog: it notes the proposed name and answers with the chosen path, or with
  // null as if the user had cancelled.
  const save = async ({ startAt = '' }: SaveDialog) => {
    proposed.push(basename(startAt));
    return chosen && join(bed.userData, chosen);
  };
  const archive = { read: () => audio };
  registerExportChannels({ ...bed, archive, hub, translate, shell: { dialogs: { save } } });
  const { id } = bed.database.notes.saveNote(title, '**Body**', type).note;
  bed.database.notes.updateNote(id, {
    transcript: typeof transcript === 'string' ? transcript : JSON.stringify(transcript),
  });
  // Reads the fixed name 'out', so a case that uses it must leave the chosen name at its default.
  const written = () => readFileSync(join(bed.userData, 'out'), 'utf8');
  // The file is read only once the call has settled, whether the handler answers at once or later.
  const exported = async (format: string) =>
    Promise.resolve(call('exportTranscript', id, format)).then(written);
  return { id, call, proposed, written, exported };
}

// The upload's 11.6 seconds are shared out by characters, spaces between cues included: 32 of 112
// end the first cue at 3314 ms and 75 of 112 the second at 7768. A line without an end gets three
// seconds. In the resumed meeting the early line starts at 0 instead of -0.4 and is shown for 7
// seconds at most, while the first line with a clock time follows at 10 seconds, where the early
// one ended. The next keeps its distance of 5 seconds and starts at 15.
it.each<[string, string, StoredSegment[] | string, unknown[]]>([
  [
    'a long line of an upload',
    'upload',
    [
      {
        text: 'Welcome to this talk about oak. It is a hard wood, and most tables in this room, as you can see, are made of it.',
        source: 'system',
        timestamp: 0,
        endTimestamp: 11.6,
      },
    ],
    [
      [0, 3314, 'Welcome to this talk about oak.'],
      [3314, 7768, 'It is a hard wood, and most tables in this'],
      [7768, 11_600, 'room, as you can see, are made of it.'],
    ],
  ],
  [
    'a line without an end',
    'meeting',
    [{ text: 'Hi\n\nyou', source: 'system', timestamp: 61.5 }],
    [[61_500, 64_500, 'Others: Hi\nyou']],
  ],
  ['a transcript of plain text', 'meeting', 'Just words', [[0, 3000, 'Just words']]],
  [
    'a meeting that was resumed after its pass',
    'meeting',
    [
      { text: 'Early', source: 'mic', timestamp: -0.4, endTimestamp: 10 },
      { text: 'Later', speaker: 'speaker_0', timestamp: EPOCH },
      { text: 'Last', source: 'mic', timestamp: EPOCH + 5000 },
    ],
    [
      [0, 7000, 'You: Early'],
      [10_000, 13_000, 'Speaker 1: Later'],
      [15_000, 18_000, 'You: Last'],
    ],
  ],
])('writes subtitles for %s', async (_name, type, transcript, cues) => {
  const read = parseSync(await setUp(transcript, { type }).exported('srt'));
  // A node whose data is plain text, such as a header, becomes false here and fails the
  // comparison.
  expect(read.map(({ data }) => typeof data === 'object' && [data.start, data.end, data.text])).toEqual(cues);
});

it('counts from the beginning of the sound, as the page does, and not the night before a meeting was resumed', async () => {
  const audio = {
    sessions: [{ startedAt: EPOCH, tracks: { system: { startedAt: EPOCH, durationSeconds: 60 } } }],
  } as MeetingAudioMeta;
  const hour = 3_600_000;
  // Eight hours lie between the two lines, yet the second is expected at 10 seconds, right where
  // the first ends.
  const { exported } = setUp(
    [
      { text: 'First', source: 'system', timestamp: EPOCH + 7000, endTimestamp: EPOCH + 10_000 },
      { text: 'Next', source: 'system', timestamp: EPOCH + 8 * hour },
    ],
    { audio },
  );
  // Picks the time lines of both formats: those that begin with two digits and a colon, and those
  // that begin with a bracket.
  const times = /^(?:\d\d:.*|\[.*)$/gm;
  expect((await exported('srt')).match(times)).toEqual([
    '00:00:07,000 --> 00:00:10,000',
    '00:00:10,000 --> 00:00:13,000',
  ]);
  expect((await exported('txt')).match(times)).toEqual(['[00:00:07] Others:', '[00:00:10] Others:']);
});

it('writes a transcript as text and as JSON', async () => {
  // Both segments belong to one speaker and follow closely, so they come out as a single one. 3600
  // seconds show as 01:00:00, and the end at 3609.5 gives a duration of 3610.
  const { exported } = setUp([
    { text: 'One', speaker: 'you', timestamp: 3600 },
    { text: 'two', speaker: 'you', timestamp: 3601, endTimestamp: 3609.5 },
  ]);
  // An unknown format falls back to text. The second line is taken out and not compared.
  expect((await exported('other')).split('\n').toSpliced(1, 1)).toEqual([
    'Talk',
    '',
    '─'.repeat(34),
    '',
    '[01:00:00] You:',
    'One two',
    '',
  ]);
  expect(JSON.parse(await exported('json'))).toMatchObject({
    metadata: { title: 'Talk', duration_seconds: 3610, speaker_count: 1, segment_count: 1 },
    speakers: ['You'],
    segments: [{ speaker: 'You', timestamp: 3600, text: 'One two' }],
  });
});

it('writes the text that its page shows, with what and when it was', async () => {
  const { id, call, written } = setUp([]);
  // The mention carries an encoded address, of which only the shown name may reach the file.
  const [enhanced_content, participants] = ['Ask [@Bob](mention:bob%40x.org)', '[{"displayName":"Bob"}]'];
  bed.database.notes.updateNote(id, { enhanced_content, participants });
  const exported = async (format: string, shown: string) => {
    await call('exportNote', id, format, shown);
    return written().split('\n');
  };
  // Only the year is matched, so the wording of the date is left open.
  const date = expect.stringMatching(/20\d\d/);
  expect(await exported('md', 'summary')).toEqual([
    ...['# Talk', '', date, '**Participants:** Bob'],
    ...['', 'Ask @Bob'],
  ]);
  expect(await exported('md', 'notes')).toContain('**Body**');
  expect(await exported('txt', 'summary')).toEqual(['Talk', date, 'Participants: Bob', '', 'Ask @Bob']);
  expect(await exported('txt', 'notes')).toContain('Body');
  // The content now opens with the title as its own heading, which must not appear twice.
  bed.database.notes.updateNote(id, { content: '# Talk\n\nof the day' });
  expect((await exported('md', 'notes')).filter((line) => line.includes('Talk'))).toEqual(['# Talk']);
});

it('replaces the file that a link leads to, and no other beside it', async () => {
  const { id, call } = setUp([]);
  const at = (name: string) => join(bed.userData, name);
  writeFileSync(at('real.md'), 'old', { mode: 0o600 });
  // A neighbour with a likely temporary name, which would be lost if the export wrote through that
  // name.
  writeFileSync(at('out.tmp'), 'mine');
  symlinkSync('real.md', at('out'));
  const before = readdirSync(bed.userData);
  await call('exportNote', id, 'md', 'notes');
  // The same list before and after shows that no temporary file is left behind.
  expect(readdirSync(bed.userData)).toEqual(before);
  expect([readlinkSync(at('out')), readFileSync(at('out.tmp'), 'utf8')]).toEqual(['real.md', 'mine']);
  expect(readFileSync(at('real.md'), 'utf8')).toContain('Body');
  // The replaced file keeps the permissions of the old one.
  expect(statSync(at('real.md')).mode & 0o777).toBe(0o600);
});

it('proposes a name that a file can have, and tells a cancel from a failure', async () => {
  const { id, call, proposed, written } = setUp([], { title: `a/b: c\n${'é'.repeat(200)}` });
  expect(await call('exportNote', id, 'txt', 'notes')).toEqual({ success: true });
  expect(written()).toMatch(/\nBody$/);
  // An empty transcript fails before the dialog opens, which is why the proposed names below do
  // not include one for it.
  expect(await call('exportTranscript', id, 'md')).toEqual({
    success: false,
    error: 'No transcript available',
  });
  // A word with a comma is put in quotes, so that it stays one entry.
  expect([await call('exportDictionary', ['a', 'b,c']), written()]).toEqual([
    { success: true, count: 2 },
    'a\n"b,c"\n',
  ]);
  // The cleaned start takes 7 bytes and each 'é' takes 2, so 96 of them reach 199 of the 200 bytes
  // and another would not fit.
  expect(proposed).toEqual([`a-b- c-${'é'.repeat(96)}.txt`, 'dictionary.txt']);
  // The placeholder title gives way to the first heading of the content, and that heading is
  // written only once.
  const unnamed = setUp([], { title: 'Untitled Note' });
  bed.database.notes.updateNote(unnamed.id, { content: '# Oak\n\nIt is hard.' });
  await unnamed.call('exportNote', unnamed.id, 'md', 'notes');
  expect(unnamed.proposed).toEqual(['Oak.md']);
  expect(unnamed.written()).toMatch(/^# Oak\n[^#]*It is hard.$/);
  // A cancel has no error in its result. The note of the first set-up is still found, since the
  // set-ups share one database.
  expect(await setUp([], { chosen: null }).call('exportNote', id, 'md')).toEqual({ success: false });
  // The path leads below 'out', which is a file by now, so its folder cannot be made.
  expect(await setUp([], { chosen: 'out/in it' }).call('exportNote', id, 'md')).toMatchObject({
    error: expect.stringContaining('EEXIST'),
  });
});

// Marks of Markdown go, but signs that only look like them stay: the underscore in an address, a
// spaced asterisk, a tilde before a number. List markers and the contents of code blocks are kept,
// and encoded spaces come back as indentation.
it.each([
  ['## Plan\n**Bold** and [a *link*](https://x.org), ![a cat](c.png)', 'Plan\nBold and a link, a cat'],
  [
    'Mail ana_silva@x.org or bo\\_b: C# and 2 * 3 * 4, ~5 min',
    'Mail ana_silva@x.org or bo_b: C# and 2 * 3 * 4, ~5 min',
  ],
  ['> One\n> ~~two~~\n\n* `a_b_c`\n* _d_', 'One\ntwo\n\n* a_b_c\n* d'],
  ['> Dear Ana,\\\n> \\\n> two things  \n> more', 'Dear Ana,\n\ntwo things\nmore'],
  ['```sh\n# a *comment*\n\nls *.txt\n```', '# a *comment*\n\nls *.txt'],
  ['1. **One**\n\n   More\n\n2. Two\n\n*Then* this', '1. One\n\n   More\n\n2. Two\n\nThen this'],
  [
    'The Tide\n\n&#x20;   It comes at night,\n&#x20; and goes',
    'The Tide\n\n    It comes at night,\n  and goes',
  ],
  ['**负责人：**李雷，3~5天，10~20万', '负责人：李雷，3~5天，10~20万'],
])('makes plain text of %j', async (markdown, text) => expect(await markdownToText(markdown)).toBe(text));
