import { expect, it } from 'vitest';
import type { CalendarAttendee } from '../bridge/calendarRecords.ts';
import { buildLlmTranscript, buildMeetingContext, collectKnownPeople } from './llmTranscript.ts';
import type { TranscriptSegment } from './transcript/segmentFields.ts';

const line = (more: Partial<TranscriptSegment>) =>
  ({ text: 'Hi', source: 'system', ...more }) as TranscriptSegment;
const invited = (displayName: string | null, email: string | null, self = false): CalendarAttendee => ({
  displayName,
  email,
  self,
  responseStatus: null,
});

it('labels every line with the best name for its voice', () => {
  // A microphone line is the user's unless it carries another speaker, as the locked "Bo" and
  // `speaker_3` do. Labels count from one, so `speaker_3` becomes label 4; "guest" holds no number
  // and falls back to the other side.
  const segments = [
    line({ source: 'mic' }),
    line({ source: 'mic', speaker: 'you', speakerName: 'Bo', speakerLocked: true }),
    line({ source: 'mic', speaker: 'speaker_3' }),
    ...['speaker_0', 'speaker_1', 'guest'].map((speaker) => line({ speaker })),
  ];
  const text = buildLlmTranscript(
    segments,
    { speaker_0: 'Ann' },
    (key, values) => `${key}${values?.n ?? ''}`,
  );
  expect(text.replaceAll('notes.speaker.', '').replaceAll(': Hi', '').split('\n')).toEqual([
    'you',
    'Bo',
    'label4',
    'Ann',
    'label2',
    'them',
  ]);
});

it('tells who was there, and knows each person once', () => {
  const participants = [
    invited('Me', 'me@x.org', true),
    invited('Ann', 'ann@x.org'),
    invited('', 'bob@x.org'),
    invited(null, null),
  ];
  const translate = (key: string) =>
    ({ 'notes.speaker.you': 'Du', 'notes.speaker.them': 'Andere' })[key] ?? key;
  // The participant marked as self is left out even though the user's name here is "Max", and the
  // one with neither name nor address leaves no empty entry.
  expect(buildMeetingContext({ selfName: 'Max', participants }, true, translate)).toBe(
    `## Meeting Context
In the transcript "Du" is the user, who takes these notes, and "Andere" the other side.
The user is Max.
Invited participants: Ann <ann@x.org>, bob@x.org.`,
  );
  // With the user as the only participant, no name of his own and no transcript, no line remains,
  // so the heading is dropped too.
  expect(buildMeetingContext({ participants: participants.slice(0, 1) }, false, translate)).toBe('');
  // "ANN" matches "Ann" without regard to case, and the first spelling stays with its address. Bob
  // has an empty name, so the part before the @ serves.
  expect(collectKnownPeople({ participants }, { speaker_0: 'ANN' }, [line({ speakerName: 'Cy' })])).toEqual([
    { name: 'Ann', email: 'ann@x.org' },
    { name: 'bob', email: 'bob@x.org' },
    { name: 'Cy', email: null },
  ]);
});
