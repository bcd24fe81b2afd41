/*
 * Checks the Markdown export as a whole, then the merging of segments and the naming of speakers
 * beneath it. The program's own translate function is used, so the expected words are its English
 * texts.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { translate } from '../../service/core/i18nMain.ts';
import { mergeSegments, type StoredSegment, speakerNamer, transcriptEntries } from './transcriptEntries.ts';
import { formatMd } from './transcriptFormatter.ts';

const names = new Map([['speaker_1', 'Ann']]);

test('a live transcript reads as a talk that begins at zero', () => {
  // Date.UTC counts months from zero: this is 1 May, two days before the note's created_at.
  const start = Date.UTC(2024, 4, 1, 10);
  const note = {
    title: 'Standup',
    created_at: '2024-05-03 12:00:00',
    participants: '[{"displayName":"Ann"},{"email":"bo@example.com"},{}]',
  };
  // Times are epoch milliseconds. 3 725 seconds after the start is 01:02:05, and the second line
  // follows 1.9 seconds later, which is short enough to join the first. The line without text
  // yields no entry.
  const segments: StoredSegment[] = [
    { text: ' Hello ', source: 'mic', timestamp: start + 3_725_000 },
    { text: 'there', source: 'mic', timestamp: start + 3_726_900 },
    { text: '', source: 'system', timestamp: start },
    { text: 'Hi', source: 'system', speaker: 'speaker_1', timestamp: start + 3_727_000 },
  ];
  const lines = formatMd(note, segments, names, translate).split('\n');
  // Of the first word, though the note is two days younger
  const spokenAt = new Date(start).toLocaleDateString(undefined, { day: 'numeric' });
  expect(lines[2]).toMatch(new RegExp(`^\\*\\*Date:\\*\\* .*\\b${spokenAt}\\b.*2024.* \\d\\d:\\d\\d`));
  // The system's locale decides the form of the date line, so it is matched by a pattern above and
  // cut out here. The participant with neither name nor address leaves no trace.
  expect(lines.toSpliced(2, 1)).toEqual([
    '# Standup',
    '',
    '**Participants:** Ann, bo@example.com',
    '',
    '---',
    '',
    '**You** `01:02:05`',
    'Hello there',
    '',
    '**Ann** `01:02:07`',
    'Hi',
    '',
  ]);
  // An unreadable date leaves its place empty, and participants that are no JSON lose their line;
  // neither throws.
  expect(formatMd({ title: '', created_at: 'soon', participants: 'none' }, [], names, translate)).toBe(
    '# Untitled\n\n**Date:** \n\n---\n',
  );
});

test('a file that is written after a journey has the time of the new place', async () => {
  // Runs even if the test fails, so that no later test inherits the changed zone.
  onTestFinished(() => void vi.unstubAllEnvs());
  const note = { title: 'Standup', created_at: '2024-05-03 12:00:00', participants: null };
  // Dubai is at UTC+4 and Karachi at UTC+5, so the same moment has to read differently. A date
  // format kept from the first call would repeat the old hour.
  vi.stubEnv('TZ', 'Asia/Dubai');
  const before = formatMd(note, [], names, translate);
  await Promise.resolve();
  vi.stubEnv('TZ', 'Asia/Karachi');
  expect(formatMd(note, [], names, translate)).not.toBe(before);
});

test('a pause, another speaker or a name of its own begins a new entry', () => {
  // From b to c it is exactly 2 seconds, which is no longer under the limit. d and e follow
  // quickly, but a name of its own parts d from both neighbours.
  const entries = mergeSegments([
    { text: 'a', speaker: 'speaker_0', timestamp: 0 },
    { text: 'b', speaker: 'speaker_0', timestamp: 1.9 },
    { text: 'c', speaker: 'speaker_0', timestamp: 3.9 },
    { text: 'd', speaker: 'speaker_0', speakerName: 'Bo', timestamp: 4 },
    { text: 'e', speaker: 'speaker_0', timestamp: 5 },
  ]);
  expect(entries.map(({ text, timestamp, endTimestamp }) => [text, timestamp, endTimestamp])).toEqual([
    ['a b', 0, 1.9],
    ['c', 3.9, 3.9],
    ['d', 4, 4],
    ['e', 5, 5],
  ]);
  // Times of a transcript made after the meeting count seconds already.
  expect(transcriptEntries({}, [{ text: 'a', timestamp: 61.5 }])).toMatchObject([{ timestamp: 61.5 }]);
});

// The rows go down the order of precedence: own name, known name, 'you', a number counted from
// one, the source, and at last the unknown speaker.
test.each<[StoredSegment, string]>([
  [{ speaker: 'speaker_1', speakerName: 'Bo' }, 'Bo'],
  [{ speaker: 'speaker_1', speakerName: 'Bo', speakerIsPlaceholder: true }, 'Ann'],
  [{ speaker: 'you', source: 'system' }, 'You'],
  [{ speaker: 'speaker_0' }, 'Speaker 1'],
  [{ speaker: 'remote_unknown', source: 'system' }, 'Others'],
  [{ source: 'mic' }, 'You'],
  [{}, 'Unknown Speaker'],
])('%j is shown as %s', (segment, name) => expect(speakerNamer(names, translate)(segment)).toBe(name));
