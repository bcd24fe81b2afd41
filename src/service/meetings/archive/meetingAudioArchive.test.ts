import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { timelineOrigin } from '../../../shared/meetings/audioMeta.ts';
import { DatabaseManager } from '../../storage/databaseManager.ts';
import { storageTestBed } from '../../storage/testing/storageTestBed.ts';
import { decoded, rawTrack, scratchFolder, tones } from '../testing/madeAudio.ts';
import { MeetingAudioArchive } from './meetingAudioArchive.ts';
import { openMeetingAudio } from './openMeetingAudio.ts';

const START = 1_800_000_000_000;
/** Another file system than the temporary folder's. */
const MEMORY = '/dev/shm';
const REQUEST = { id: 'r1', redo: { words: true, speakers: false }, requestedAt: null };

const newArchive = (more = {}) => new MeetingAudioArchive({ root: scratchFolder(), ...more });
const recording = (startedAt = START, seconds = 1) => ({
  system: rawTrack(tones(seconds), startedAt),
  mic: rawTrack(tones(seconds), startedAt + 250),
});

function withMetaFile(content: unknown) {
  const archive = newArchive();
  mkdirSync(archive.noteDir(1));
  writeFileSync(
    join(archive.noteDir(1), 'meta.json'),
    typeof content === 'string' ? content : JSON.stringify(content),
  );
  return archive;
}

test('a recording becomes two encoded tracks and a record without paths', async () => {
  const archive = newArchive();
  const raw = recording();
  raw.mic.gaps = [{ at: 0.5, seconds: 0.25 }];
  const meta = await archive.archive(7, raw);

  expect(JSON.parse(readFileSync(join(archive.noteDir(7), 'meta.json'), 'utf8'))).toEqual({
    version: 2,
    noteId: 7,
    sampleRate: 24_000,
    createdAt: expect.any(String),
    sessions: [
      {
        id: String(START),
        startedAt: START,
        archivedAt: expect.any(String),
        tracks: {
          system: { file: 'system.m4a', format: 'm4a', startedAt: START, durationSeconds: 1 },
          mic: {
            file: 'mic.m4a',
            format: 'm4a',
            startedAt: START + 250,
            durationSeconds: 1,
            gaps: raw.mic.gaps,
          },
        },
      },
    ],
  });
  expect(meta).toEqual(archive.read(7));
  const folder = archive.sessionDir(7, String(START));
  const totalBytes = readdirSync(folder).reduce((sum, name) => sum + statSync(join(folder, name)).size, 0);
  expect(await archive.usage()).toEqual({ fileCount: 2, totalBytes });
  expect(decoded(meta?.sessions[0]?.tracks.mic?.path ?? '').length / 24_000).toBeCloseTo(1, 0);
  expect([raw.system.pcmPath, raw.mic.pcmPath].filter(existsSync)).toEqual([]);
});

test('the timeline begins with the first recording, also where that arrives last', async () => {
  const archive = newArchive({
    secondsBefore: (_id: number, startedAt: number) => (startedAt - START) / 1000,
  });
  await archive.archive(1, recording(START + 3_600_000));
  const before = timelineOrigin(archive.read(1));
  await archive.archive(1, recording());
  expect([before, timelineOrigin(archive.read(1))]).toEqual([START, START]);
});

test('recordings of one note that end together each get a session', async () => {
  const archive = newArchive();
  await Promise.all([archive.archive(1, recording()), archive.archive(1, recording())]);
  expect(
    archive
      .read(1)
      ?.sessions.map(({ id }) => id)
      .sort(),
  ).toEqual([`${START}`, `${START}-1`]);
});

test.each([
  ['the same', undefined],
  ['another', MEMORY],
])('without ffmpeg the raw samples are kept, from %s file system', async (_name, parent) => {
  const archive = newArchive({ getFFmpegPath: () => null });
  const mic = { ...rawTrack(tones(1), START, scratchFolder(parent)), systemAudio: 'none' as const };
  const session = (await archive.archive(1, { mic }))?.sessions[0];

  expect(session).toMatchObject({
    systemAudio: 'none',
    tracks: { mic: { file: 'mic.pcm', format: 's16le' } },
  });
  expect(readdirSync(session?.dir ?? '')).toEqual(['mic.pcm']);
  expect(readFileSync(session?.tracks.mic?.path ?? '').equals(Buffer.from(tones(1).buffer))).toBe(true);
  expect(existsSync(mic.pcmPath)).toBe(false);
});

test('the samples are kept when the disk was full by the end of the encoding, which ffmpeg takes for a success', async () => {
  const ffmpeg = join(scratchFolder(), 'ffmpeg');
  const lines = [
    '#!/bin/sh',
    'for output; do :; done',
    'echo half > "$output"',
    'echo "Error writing trailer of $output: No space left on device" >&2',
  ];
  writeFileSync(ffmpeg, lines.join('\n'), { mode: 0o755 });
  const archive = newArchive({ getFFmpegPath: () => ffmpeg });
  const session = (await archive.archive(1, recording()))?.sessions[0];
  expect(readdirSync(session?.dir ?? '').sort()).toEqual(['mic.pcm', 'system.pcm']);
});

test('an empty recording leaves nothing, and spares the one that is still being encoded', async () => {
  const archive = newArchive();
  const empty = () => ({ mic: rawTrack(new Int16Array(), START + 9000) });
  expect(await archive.archive(2, empty())).toBeNull();
  expect(existsSync(archive.noteDir(2))).toBe(false);

  const [first] = await Promise.all([archive.archive(1, recording()), archive.archive(1, empty())]);
  expect(readdirSync(first?.sessions[0]?.dir ?? '').sort()).toEqual(['mic.m4a', 'system.m4a']);
});

test('when the record cannot be written both raw files stay, and the next start archives them once', async () => {
  const archive = newArchive();
  const raw = recording();
  const obstacle = join(archive.noteDir(1), 'meta.json.tmp');
  mkdirSync(obstacle, { recursive: true });
  await expect(archive.archive(1, raw)).rejects.toThrow('EISDIR');
  expect([raw.system.pcmPath, raw.mic.pcmPath].every(existsSync)).toBe(true);

  rmSync(archive.noteDir(1), { recursive: true });
  // What a kill in the middle of the encoding leaves.
  mkdirSync(archive.sessionDir(1, `${START}`), { recursive: true });
  await archive.recover(1, raw);
  // And one between the record and the deletion of the last raw file.
  writeFileSync(raw.mic.pcmPath, tones(1));
  await archive.recover(1, raw);

  expect(archive.read(1)?.sessions.map(({ id, tracks }) => [id, Object.keys(tracks)])).toEqual([
    [`${START}`, ['system', 'mic']],
  ]);
  expect(existsSync(raw.mic.pcmPath)).toBe(false);
});

test('staged tracks are adopted from another file system, and a damaged record costs no earlier audio', async () => {
  const archive = newArchive();
  const earlier = (await archive.archive(1, recording()))?.sessions[0]?.tracks.system?.path ?? '';
  writeFileSync(join(archive.noteDir(1), 'meta.json'), '{');
  const staged = scratchFolder(MEMORY);
  writeFileSync(join(staged, 'system.m4a'), 'sound');
  const tracks = { system: { file: '../system.m4a', startedAt: 5, durationSeconds: 3 } };
  const [session] = archive.adoptStagedSession(1, staged, {
    startedAt: 5,
    source: 'upload',
    tracks,
  }).sessions;

  expect(session).toMatchObject({
    id: '5',
    source: 'upload',
    tracks: { system: { file: 'system.m4a', format: 'm4a' } },
  });
  expect(readFileSync(session?.tracks.system?.path ?? '', 'utf8')).toBe('sound');
  expect([readdirSync(staged), existsSync(earlier)]).toEqual([[], true]);
  expect(() => archive.adoptStagedSession(1, staged, { startedAt: 5, tracks: {} })).toThrow(
    'No tracks to adopt',
  );
});

test('verdicts and requests decide which notes still need a pass', async () => {
  const archive = newArchive();
  for (const id of [1, 2, 3]) await archive.archive(id, recording());
  archive.markReprocessed(1);
  archive.markReprocessSkipped(2, 'no-words');
  expect(archive.unprocessedNoteIds()).toEqual([3]);

  archive.setPendingRequest(1, REQUEST);
  archive.markReprocessed(1, { requestId: 'an older one' });
  await archive.archive(2, recording(START + 60_000));
  expect(archive.unprocessedNoteIds()).toEqual([1, 2, 3]);

  archive.markReprocessed(1, { requestId: REQUEST.id });
  expect(archive.unprocessedNoteIds()).toEqual([2, 3]);
  expect(archive.setPendingRequest(9, REQUEST)).toBe(false);
});

test('the tail of a note goes to another with its times and gaps moved', async () => {
  const archive = newArchive();
  const mic = {
    ...rawTrack(tones(6), START + 1000),
    gaps: [
      { at: 0, seconds: 1 },
      { at: 2, seconds: 2 },
    ],
  };
  await archive.archive(1, { system: rawTrack(tones(3), START), mic });
  const tail = await archive.copyTail(1, 2, 4);

  expect(tail).toMatchObject({
    splitFrom: { noteId: 1, startSeconds: 4 },
    sessions: [{ startedAt: START + 4000 }],
  });
  expect(tail?.sessions[0]?.tracks).toEqual({
    mic: expect.objectContaining({ durationSeconds: 3, gaps: [{ at: 0, seconds: 1 }] }),
  });
  expect(decoded(tail?.sessions[0]?.tracks.mic?.path ?? '').length / 24_000).toBeCloseTo(3, 0);
  expect([archive.splitNoteIds(1), archive.unprocessedNoteIds()]).toEqual([[2], [1]]);
  expect(await archive.copyTail(1, 3, 60)).toBeNull();
});

describe('a recording belongs to its note by an identity', () => {
  const bed = storageTestBed();
  const open = (database = bed.database) => openMeetingAudio({ ...bed, database });
  const foldersOf = ({ root }: MeetingAudioArchive) => readdirSync(root).sort();
  const noteWith = (archive: MeetingAudioArchive, database = bed.database) => {
    const { id } = database.notes.saveNote('Call', '').note;
    mkdirSync(archive.noteDir(id), { recursive: true });
    writeFileSync(join(archive.noteDir(id), 'meta.json'), JSON.stringify({ noteId: id, splitNoteId: 9 }));
    return id;
  };

  test('a purge takes it, and nothing else does', async () => {
    const archive = open();
    const [first, second] = [noteWith(archive), noteWith(archive)];
    mkdirSync(join(archive.root, '.staging'));
    await archive.sweepPurged();
    expect(foldersOf(archive)).toHaveLength(3);
    const kept = basename(archive.noteDir(second));
    bed.database.deletedNotes.deleteNotes([first]);
    bed.database.deletedNotes.purgeDeletedNotes();
    expect(archive.read(first)).toBeNull();
    await archive.sweepPurged();
    expect(foldersOf(archive)).toEqual(['.staging', kept].sort());
  });

  test('an empty database leaves it alone, and notes that come back find it whatever their number', async () => {
    const lost = open();
    const id = noteWith(lost);
    const { client_note_id } = bed.database.notes.getNote(id) ?? {};
    const userData = scratchFolder();
    const database = new DatabaseManager({ ...bed, userData });
    const archive = open(database);
    const own = noteWith(archive, database);
    expect([own, archive.countOthers()]).toEqual([id, 1]);
    await archive.sweepPurged();
    const back = database.notes.saveNote('Call', '').note.id;
    database.sql('UPDATE notes SET client_note_id = ? WHERE id = ?').run(client_note_id, back);
    expect(archive.read(back)).toMatchObject({ noteId: back });
    expect([archive.splitNoteIds(own), archive.splitNoteIds(back), archive.countOthers()]).toEqual([
      [9],
      [],
      0,
    ]);
    database.cleanup();
  });

  test('the first start of this version takes over what lies under the numbers of its notes', async () => {
    const [standing, purged] = [bed.database.notes.saveNote('a', '').note.id, 2];
    bed.database.db?.exec(`
      INSERT INTO notes (title) VALUES ('gone'); DELETE FROM notes WHERE title = 'gone';
      DROP TABLE numbered_files; DELETE FROM purged_notes`);
    bed.database.close();
    const root = join(bed.userData, 'meeting-audio');
    for (const name of [standing, purged, 3]) {
      mkdirSync(join(root, String(name)), { recursive: true });
      writeFileSync(join(root, String(name), 'meta.json'), '{}');
    }
    bed.database = new DatabaseManager(bed);
    const archive = open();
    // Another database's
    const later = [bed.database.notes.saveNote('b', ''), bed.database.notes.saveNote('c', '')].map(
      ({ note }) => note.id,
    );
    expect(later).toContain(3);
    await archive.sweepPurged();
    expect(foldersOf(archive)).toEqual(['3', basename(archive.noteDir(standing))].sort());
    expect([archive.read(standing), archive.read(3), archive.countOthers()]).toEqual([
      expect.anything(),
      null,
      1,
    ]);
    expect(foldersOf(open())).toEqual(foldersOf(archive));
  });
});

test.each(['{', 'null', '3'])('a record of %s reads as no audio', (content) => {
  expect(withMetaFile(content).read(1)).toBeNull();
});

test('a record of version 1 reads as one session in the folder of the note', () => {
  const tracks = {
    system: { file: 'system.m4a', startedAt: 1000, path: '/etc/passwd' },
    mic: { file: 'mic.m4a', startedAt: 900 },
  };
  const archive = withMetaFile({ tracks, reprocessSkipped: 'mic-hole' });
  archive.clearReprocessState(1);
  const meta = archive.read(1);

  expect(meta?.sessions).toMatchObject([
    { id: 'legacy', startedAt: 900, tracks: { system: { path: join(archive.noteDir(1), 'system.m4a') } } },
  ]);
  expect([timelineOrigin(meta), meta?.reprocessSkipped]).toEqual([1000, undefined]);
});

test('what a record may not hold is dropped', () => {
  const tracks = {
    mic: {
      file: '../../x.wav',
      format: 'wav',
      gaps: [
        { at: -2, seconds: 3 },
        { at: 1, seconds: 0 },
      ],
    },
  };
  const archive = withMetaFile({
    splitNoteId: 2.5,
    pipeline: { engineId: 'Fluid', numSpeakers: 13, speakerIds: { a: 'speaker_1', b: 'speaker_12345' } },
    pendingRequest: { id: 'x'.repeat(100), redo: { words: 1 }, numSpeakers: 13, language: 'english' },
    sessions: [...['42-12', '42-1000', '../5'].map((id) => ({ id, tracks })), { id: '7', tracks: {} }, null],
  });
  const dir = archive.sessionDir(1, '42-12');
  const mic = {
    file: 'x.wav',
    format: 'm4a',
    startedAt: null,
    durationSeconds: 0,
    gaps: [{ at: 0, seconds: 3 }],
  };

  expect(archive.read(1)).toEqual({
    version: 2,
    noteId: 1,
    sampleRate: 24_000,
    createdAt: null,
    pipeline: {
      engineId: null,
      diarizerId: null,
      numSpeakers: null,
      ranAt: null,
      speakerIds: { a: 'speaker_1' },
    },
    pendingRequest: { id: 'x'.repeat(64), redo: { words: false, speakers: false }, requestedAt: null },
    sessions: [{ id: '42-12', startedAt: null, dir, tracks: { mic: { ...mic, path: join(dir, 'x.wav') } } }],
  });
  expect(() => archive.read(1.5)).toThrow('Invalid note id for meeting audio: 1.5');
});
