/*
 * Tests the import from end to end: the service runs on libraries built in a scratch folder, with
 * the test bed's database and an audio archive, while mocks record progress, announced notes and
 * queued passes. Two further tests call the transcript builder and the event matcher directly.
 * Within an end-to-end test each step builds on the ones before, so the order of runs and the ids
 * of the notes matter.
 */
import {
  copyFileSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type { CalendarEvent } from '../../../../shared/bridge/calendarRecords.ts';
import type { MacWhisperImportProgress } from '../../../../shared/bridge/importRecords.ts';
import { translate } from '../../../core/i18nMain.ts';
import { openMeetingAudio } from '../../../meetings/archive/openMeetingAudio.ts';
import { scratchFolder } from '../../../meetings/testing/madeAudio.ts';
import { storageTestBed } from '../../../storage/testing/storageTestBed.ts';
import { RunningWork } from '../../runningWork.ts';
import { idOf, keyOf, makeLibrary } from '../../testing/madeLibrary.ts';
import { matchCalendarEvent } from './libraryNote.ts';
import { buildTranscriptSegments } from './libraryTranscript.ts';
import { recordedMeetingFolderName } from './locateTracks.ts';
import { MacWhisperImportService } from './macWhisperImportService.ts';

// Folder names and the expected title with '11:00' are in local time, so the zone has to be fixed.
vi.stubEnv('TZ', 'UTC');
const bed = storageTestBed();
const at = (time: string) => Date.parse(`2026-03-04T${time}Z`);
const OWN_VOICE = idOf(200);

/**
 * The library root starts out empty; until makeLibrary fills it, a scan reports nothing as
 * installed.
 */
function setUp() {
  const libraryRoot = scratchFolder();
  const archive = openMeetingAudio(bed);
  const fakes = {
    noteAdded: vi.fn(),
    enqueueReprocess: vi.fn(),
    onProgress: vi.fn<(progress: MacWhisperImportProgress) => void>(),
  };
  const push = {
    to: vi.fn(),
    // Drops the channel name, so onProgress receives the bare progress record.
    broadcastToWindows: (_name: string, ...[progress]: unknown[]) =>
      fakes.onProgress(progress as MacWhisperImportProgress),
  };
  const service = new MacWhisperImportService({
    ...{ ...bed, ...fakes, archive, libraryRoot, translate },
    ...{ effects: fakes, hub: { push }, work: new RunningWork(), uiLanguage: () => 'en-GB' },
  });
  const titles = () =>
    bed.database.noteLists
      .getNotes()
      .map(({ title }) => title)
      .sort();
  const skips = async () =>
    Object.fromEntries(
      ((await service.scan({ detail: true })).skipped ?? []).map(({ key, reason }) => [key, reason]),
    );
  // Makes a note of the given type with one archived microphone session per stretch. The empty
  // file is written anew each time, because the archive takes it away when it adopts a session.
  function recorded(type: string, ...stretches: Array<[start: number, seconds: number]>): void {
    const { id } = bed.database.notes.saveNote('Own', '', type).note;
    for (const [startedAt, durationSeconds] of stretches) {
      writeFileSync(join(bed.userData, 'mic.m4a'), '');
      archive.adoptStagedSession(id, bed.userData, {
        startedAt,
        tracks: { mic: { file: 'mic.m4a', startedAt, durationSeconds } },
      });
    }
  }
  return { ...fakes, service, archive, libraryRoot, titles, skips, recorded };
}

it('imports every recording once, also when it is stopped half-way, and leaves the library as it was', async () => {
  const { service, archive, libraryRoot, titles, onProgress, noteAdded, enqueueReprocess } = setUp();
  expect([await service.scan({ detail: false }), (await service.start()).reason]).toMatchObject([
    { installed: false },
    'not-installed',
  ]);
  const library = makeLibrary(libraryRoot);
  library.file(1, '2026-03-04 08:00:00', 'First of a batch');
  library.file(2, '2026-03-04 08:00:05', 'Second of a batch');
  library.meeting(3, '2026-03-04 09:10:00.250', {
    session: { userChosenTitle: ' Board  meeting', aiTitle: 'Guess' },
  });
  library.memo(4, '2026-03-04 09:05:00', 'Memo during it');
  // 'NEW recording' is a name that cleanTitle discards in any letter case, so this meeting ends up
  // with the fallback title. Its audio lies only in the older folder, with no media row.
  library.meeting(5, '2026-03-04 11:10:00', { session: { aiTitle: 'NEW recording' }, tracks: [] });
  library.sound(
    join(library.paths.recordedMeetings, recordedMeetingFolderName(at('11:10:00'), 'Zoom'), 'Microphone.m4a'),
  );
  library.meeting(6, '2026-03-04 12:10:00', { session: { aiTitle: 'Only words' }, tracks: [] });
  // Without a preference, three meetings are the fewest from which inferMicSpeakerId names a
  // voice, and the speaker 'you' expected below hangs on that.
  for (const number of [3, 5, 6])
    library.insert('transcriptline', {
      sessionId: idOf(number),
      start: 1000,
      end: 2000,
      speakerID: OWN_VOICE,
      text: 'Hi',
    });
  // Takes the bytes of each file and the name of each folder, so a change to the library would
  // show in the comparison at the end.
  const contents = () =>
    readdirSync(libraryRoot, { recursive: true, withFileTypes: true }).map((entry) =>
      entry.isFile() ? readFileSync(join(entry.parentPath, entry.name), 'base64') : entry.name,
    );
  const before = contents();

  // The first run stops after note 1, the second after notes 2 and 3. Each cancels as an item
  // begins, once `done` has reached the wanted count.
  for (const imported of [1, 2]) {
    onProgress.mockImplementation(
      ({ phase, done }) => void (phase === 'importing' && done === imported && service.cancel()),
    );
    expect(await service.start()).toMatchObject({ cancelled: true, imported });
  }
  // Removes the cancelling behaviour and the recorded calls, so the phases checked below are those
  // of the last run alone.
  onProgress.mockReset();
  // Note 1 now lacks its audio, so the next plan holds it again beside the three items still to
  // come, which makes 4.
  rmSync(archive.noteDir(1), { recursive: true });
  // The second start joins the run under way and gets the very same result object.
  const [result, joined] = await Promise.all([service.start(), service.start()]);
  expect([result, joined === result]).toMatchObject([
    { cancelled: false, total: 4, imported: 4, failed: [] },
    true,
  ]);
  expect(onProgress.mock.calls.map(([{ phase }]) => phase).join()).toBe(
    `scanning,scanned,${'importing,'.repeat(4)}done`,
  );
  expect(await service.start()).toMatchObject({ total: 0, imported: 0 });

  expect(titles()).toEqual([
    'Board meeting',
    'First of a batch',
    expect.stringMatching(/^Meeting · Wed,? 4 Mar, 11:00$/),
    'Memo during it',
    'Only words',
    'Second of a batch',
  ]);
  const meeting = bed.database.notes.getNote(3);
  expect(meeting).toMatchObject({
    auto_title: null,
    note_type: 'meeting',
    created_at: '2026-03-04 09:00:00',
    source_file: `macwhisper:${keyOf('meeting', 3)}`,
  });
  expect(JSON.parse(meeting?.transcript ?? '')).toMatchObject([{ text: 'Hi', timestamp: 1, speaker: 'you' }]);
  // A link count of 2 means that the archived file shares its bytes with another name on disk and
  // is not a copy.
  expect(statSync(archive.read(3)?.sessions[0]?.tracks.system?.path ?? '').nlink).toBe(2);
  expect(archive.read(1)?.sessions).toMatchObject([
    { systemAudio: 'none', startedAt: at('08:00:00'), text: { by: 'import', isWhole: true } },
  ]);
  // Note 1 is queued a second time once its audio is back, but it is not announced again. Note 6
  // has only words, so no pass is queued for it.
  expect([noteAdded.mock.calls.length, enqueueReprocess.mock.calls.flat()]).toEqual([6, [1, 2, 3, 1, 4, 5]]);
  const folders = [1, 2, 3, 4, 5].map((id) => basename(archive.noteDir(id))).sort();
  // Just the five note folders remain in the archive: the staging folder is gone, and note 6 never
  // had audio to store.
  expect([readdirSync(archive.root).sort(), contents(), service.cancel().reason]).toEqual([
    folders,
    before,
    'not-running',
  ]);
});

it('leaves out copies and what was recorded here, but nothing that only an upload or a pause covers', async () => {
  const { libraryRoot, skips, recorded } = setUp();
  const library = makeLibrary(libraryRoot);
  // The first three stop 1.5 seconds apart, so 1 pairs with 2 and 2 with 3. Meetings 1 and 3 are 3
  // seconds apart, beyond the window of 2, yet the chain makes them one group.
  for (const [number, stop] of [
    '09:10:00',
    '09:10:01.5',
    '09:10:03',
    '10:40:00',
    '12:10:00',
    '13:10:00',
    '15:10:00',
  ].entries()) {
    library.meeting(number + 1, `2026-03-04 ${stop}`, { tracks: ['Mic'] });
  }
  // Having a line puts meeting 2 ahead of 1 and 3, so it is the one that is kept.
  library.insert('transcriptline', { sessionId: idOf(2), text: 'The only one with words' });
  for (const number of [8, 9]) library.file(number, '2026-03-04 12:00:00', 'Twice');
  // Equal bytes make 9 a copy of 8. The same-time rule looks at meetings only, so the shared date
  // of these files plays no part.
  copyFileSync(join(library.paths.externalMedia, '8.mp3'), join(library.paths.externalMedia, '9.mp3'));
  // The upload covers meeting 4, which ran from 10:30 to 10:40, and still that meeting is not
  // skipped.
  recorded('upload', [at('10:00:00'), 7200]);
  // Meeting 5 ran from 12:00 to 12:10 and shares 6 of its 10 minutes with the first stretch, which
  // is enough to skip it. Meeting 7 shares only 5, and meeting 6 falls into the pause between the
  // stretches.
  recorded('meeting', [at('12:04:00'), 600], [at('15:05:00'), 600]);
  expect(await skips()).toEqual({
    [keyOf('meeting', 1)]: 'duplicate',
    [keyOf('meeting', 3)]: 'duplicate',
    [keyOf('meeting', 5)]: 'already-in-orvane',
    [keyOf('session', 9)]: 'duplicate',
  });
});

it('opens nothing outside of a hostile library, and goes on after a bad item', async () => {
  const { service, libraryRoot, skips, titles, archive } = setUp();
  const library = makeLibrary(libraryRoot);
  const [media, secret] = [library.paths.externalMedia, join(libraryRoot, 'secret.mp3')];
  library.sound(secret);
  // The link itself lies in the media folder and has a plain name; only following it shows that
  // the target lies outside.
  symlinkSync(secret, join(media, 'link.mp3'));
  // A playlist under an audio extension. It is an ordinary file in the right folder, so the scan
  // plans it, and the import then has to fail on it.
  writeFileSync(
    join(media, 'list.m4a'),
    `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:0\n#EXTINF:1,\n${secret}\n#EXT-X-ENDLIST\n`,
  );
  // The first three are unsafe: a path that climbs, a link that leads out and a name that is not
  // text. The fourth does not exist and is reported as 'no-audio'.
  for (const [number, filename] of [
    '../../secret.mp3',
    'link.mp3',
    Buffer.from('bytes'),
    'gone.m4a',
    'list.m4a',
  ].entries()) {
    library.meeting(number + 1, `2026-03-0${number + 1} 10:00:00`, { tracks: [] });
    library.insert('mediafile', { recordedMeetingID: idOf(number + 1), type: 'meetingMicAudio', filename });
  }
  // Going back 1e300 seconds from the stop gives no valid date, hence 'no-recording-time'.
  library.meeting(6, '2026-03-06 10:00:00', { duration: 1e300, tracks: ['Mic'] });
  library.meeting(7, '2026-03-07 10:00:00', {
    session: { aiTitle: 'Sound', userChosenTitle: 5 },
    tracks: ['Mic'],
  });
  expect(Object.values(await skips())).toEqual([
    'no-recording-time',
    'unsafe-path',
    'unsafe-path',
    'unsafe-path',
    'no-audio',
  ]);

  // Thrown once, and met by meeting 7, as the playlist fails before it gets to the archive. The
  // new note is undone, so no title is left and the next run can import the item.
  vi.spyOn(archive, 'adoptStagedSession').mockImplementationOnce(() => {
    throw new Error('ENOSPC: no space left on device, write');
  });
  expect([(await service.start()).failed.map(({ reason }) => reason), titles()]).toEqual([
    ['failed', 'disk-full'],
    [],
  ]);
  expect([(await service.start()).imported, titles()]).toEqual([1, ['Sound']]);
  // A deleted note still counts as known, so its recording is skipped and does not come back.
  bed.database.deletedNotes.deleteNotes(bed.database.notes.getAllNoteIdsIncludingDeleted());
  expect((await skips())[keyOf('meeting', 7)]).toBe('deleted-in-orvane');
  // The line counts come from a required query, so without this table the whole read throws.
  library.write('DROP TABLE transcriptline');
  expect([(await service.scan({ detail: false })).error, (await service.start()).reason]).toEqual([
    'unreadable',
    'failed',
  ]);
});

// Matching words lie at most 300 ms apart, well within the window. In turn: a run of 3 goes
// despite capitals and punctuation, a run of 2 stays, one misheard word goes with the runs around
// it, and three words between two runs stay.
it.each([
  ['a b c', 'mine A, b! c', ['mine']],
  ['a b', 'mine a b', ['mine a b']],
  ['a b c x d e f', 'a b c y d e f', []],
  ['a b c d e f', 'a b c x y z d e f', ['x y z']],
])('with %j on the call, keeps of the microphone line %j: %j', (call, own, kept) => {
  const line = (speakerID: Buffer, text: string) => {
    const words = text.split(' ').map((word, index) => ({ text: word, startTime: index * 100 }));
    return { speakerID, text, start: 0, finish: 900, wordsJson: JSON.stringify(words) };
  };
  const item = {
    kind: 'meeting',
    micSpeakerId: OWN_VOICE.toString('hex').toUpperCase(),
    offsetSeconds: 2,
  } as const;
  const segments = buildTranscriptSegments([line(OWN_VOICE, own), line(idOf(1), call)], item);
  expect(segments.map(({ text }) => text)).toEqual([...kept, call]);
  // The offset of 2 seconds moves 0 to 900 ms to 2 and 2.9. Ids are numbered after the bleed is
  // dropped, so a microphone line that was emptied leaves no gap.
  expect(segments.at(-1)).toEqual({
    id: `macwhisper-${kept.length}`,
    text: call,
    timestamp: 2,
    endTimestamp: 2.9,
    source: 'system',
  });
});

it('takes the event that a recording was, and none for a file', () => {
  const event = (id: string, from: string, to: string, more = {}) =>
    ({
      id,
      start_time: `2026-03-04T${from}:00Z`,
      end_time: `2026-03-04T${to}:00Z`,
      attendees: null,
      ...more,
    }) as CalendarEvent;
  const invited = { attendees: '[{"email":"a@x.org"}]' };
  // 'next slot' shares 10 minutes where 30 are needed. 'focus time' starts exactly with the
  // recording but has no attendees, so 'the call' wins although it starts 15 minutes later.
  const events = [
    event('next slot', '10:50', '11:50', invited),
    event('cancelled', '10:00', '11:00', { ...invited, status: 'cancelled' }),
    event('focus time', '10:00', '11:00'),
    event('the call', '10:15', '10:45', invited),
  ];
  const matched = (['meeting', 'file'] as const).map(
    (kind) => matchCalendarEvent({ kind, startedAt: at('10:00:00'), durationSeconds: 3600 }, events)?.id,
  );
  expect(matched).toEqual(['the call', undefined]);
});
