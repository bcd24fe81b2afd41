/*
 * Checks how recordings survive an interrupted dictation, with a real database and real files in a
 * fresh temporary folder for each test. One safe writes pieces, and a later start() over the same
 * folder plays the restarted service and recovers them. The tests then compare the rows, the
 * stored sound and the files left behind. The database variable is shared: start() and the
 * assertions read its current value, so replacing it changes which history they see.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { DatabaseManager } from '../databaseManager.ts';
import { AudioStorageManager } from './audioStorageManager.ts';
import { DictationArchive } from './dictationArchive.ts';
import { RecordingSafe } from './recordingSafe.ts';

/**
 * The milliseconds matter: the exact moment names the files and finds the row in the history.
 */
const STARTED_AT = '2026-03-05T14:07:09.123Z';
const SOUND = Buffer.from('sound');
let userData: string;
let database: DatabaseManager;

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'orvane-safe-'));
  database = new DatabaseManager({ userData, logger: silentLogger });
});
afterEach(() => rmSync(userData, { recursive: true, force: true }));

/**
 * Buffers turn into their text when joined, so the plus sign shows where two segments meet: 'ab'
 * and 'c' give 'ab+c'.
 */
const joinSegments = async (segments: Uint8Array[]) => Buffer.from(segments.join('+'));

/** A start of the service with what lies on the disk. */
function start() {
  const logger = silentLogger;
  const audio = new AudioStorageManager({ userData, database, logger });
  const { history } = database;
  // The safe built from this archive hooks into its onAudioStored. Tests have to store audio
  // through the archive returned here, or no marker is written beside the pieces.
  const archive = new DictationArchive({ history, audio, push: fakeHub().hub.push, logger });
  return { safe: new RecordingSafe({ userData, history, archive, joinSegments, logger }), archive, audio };
}
/**
 * Lists the .stored markers too, so an empty result means that they are gone as well.
 */
const kept = () => readdirSync(join(userData, 'unfinished-recordings'));

it('brings a recording back that a crash left without a text', async () => {
  // Never released, which is what a crash leaves behind.
  start().safe.keepRecording(STARTED_AT, 0, SOUND);
  const { safe, audio } = start();
  await safe.recover();
  const [row] = database.history.getTranscriptions();
  expect(row).toMatchObject({ status: 'failed', timestamp: '2026-03-05 14:07:09.123Z', has_audio: 1 });
  expect(await audio.getAudioBuffer(row?.id ?? 0)).toEqual(SOUND);
  expect(kept()).toEqual([]);
});

it('brings back the pieces of each microphone in their order, once, and leaves alone what began meanwhile', async () => {
  const { safe, audio } = start();
  for (const [segment, piece] of [
    [2, 'a'],
    [2, 'b'],
    [10, 'c'],
  ] as const) {
    // Both pieces of segment 2 are appended to one file. Shorter names sort first, so segment 2
    // comes before 10, which plain text order would reverse.
    safe.keepRecording(STARTED_AT, segment, Buffer.from(piece));
  }
  // Each call notes the moments on disk before it returns, so the recording begun on the next line
  // belongs to neither. The second run finds the pieces gone and adds no row.
  const recoveries = [safe.recover(), safe.recover()];
  safe.keepRecording('2026-03-05T14:08:00.000Z', 0, SOUND);
  await Promise.all(recoveries);
  const rows = database.history.getTranscriptions();
  expect(rows).toMatchObject([{ status: 'failed', has_audio: 1 }]);
  expect(String(await audio.getAudioBuffer(rows[0]?.id ?? 0))).toBe('ab+c');
  expect(kept()).toHaveLength(1);
});

it('gives a dictation in the history its recording when only that is missing', async () => {
  const { safe, archive } = start();
  safe.keepRecording(STARTED_AT, 0, SOUND);
  // The same moment ties this row to the pieces, so recovery adds the sound to it and creates no
  // failed row.
  archive.saveTranscription('Hello', null, { analyticsOccurredAt: STARTED_AT });
  await start().safe.recover();
  expect(database.history.getTranscriptions()).toMatchObject([
    { text: 'Hello', status: 'completed', has_audio: 1 },
  ]);
  expect(kept()).toEqual([]);
});

it('gives a dictation all of its recording when only a piece of it could be stored', async () => {
  const { safe, archive, audio } = start();
  for (const [segment, piece] of ['one', 'two'].entries())
    safe.keepRecording(STARTED_AT, segment, Buffer.from(piece));
  const { id } = archive.saveTranscription('One', null, { analyticsOccurredAt: STARTED_AT });
  // Storing one piece sets has_audio, but two files remain, so recovery still joins them and
  // replaces the sound. With a single file left it would just remove that file.
  await archive.saveTranscriptionAudio(id, Buffer.from('one'));
  await start().safe.recover();
  expect(String(await audio.getAudioBuffer(id))).toBe('one+two');
  expect(database.history.getTranscriptions()).toHaveLength(1);
});

it('brings back no dictation that the user has deleted', async () => {
  const { safe, archive } = start();
  for (const [segment, piece] of ['one', 'two'].entries())
    safe.keepRecording(STARTED_AT, segment, Buffer.from(piece));
  const { id } = archive.saveTranscription('One', null, { analyticsOccurredAt: STARTED_AT });
  await archive.saveTranscriptionAudio(id, Buffer.from('one'));
  // The row goes but the marker stays, and the database still knows the recording it names.
  // Recovery therefore makes no new row and clears the pieces.
  archive.deleteTranscriptionInternal(id);
  await start().safe.recover();
  expect([database.history.getTranscriptions(), kept()]).toEqual([[], []]);
});

it('leaves the pieces of a dictation to its database, which may come back in the place of an empty one', async () => {
  const { safe, archive } = start();
  for (const [segment, piece] of ['one', 'two'].entries())
    safe.keepRecording(STARTED_AT, segment, Buffer.from(piece));
  const { id } = archive.saveTranscription('One', null, { analyticsOccurredAt: STARTED_AT });
  await archive.saveTranscriptionAudio(id, Buffer.from('one'));
  const own = database;
  // Just the database moves to another folder; start() still finds the pieces in the old one. This
  // history has no owner for the marked recording, so they are left untouched.
  database = new DatabaseManager({ userData: join(userData, 'empty'), logger: silentLogger });
  await start().safe.recover();
  expect(database.history.getTranscriptions()).toEqual([]);

  // With the owner known again, the same pieces are joined and then removed.
  database = own;
  const { safe: again, audio } = start();
  await again.recover();
  expect([String(await audio.getAudioBuffer(id)), kept()]).toEqual(['one+two', []]);
});

it('keeps a recording that cannot be stored yet, and brings it back when it can', async () => {
  const inTheWay = join(userData, 'audio');
  // A plain file where the audio folder belongs makes storing fail. The error is logged for that
  // moment, recover() still resolves, and the pieces stay.
  writeFileSync(inTheWay, '');
  const { safe } = start();
  safe.keepRecording(STARTED_AT, 0, SOUND);
  await safe.recover();
  expect(kept()).toHaveLength(1);

  rmSync(inTheWay);
  await start().safe.recover();
  // The failed row was already made by the first attempt. The second finds it by its moment, so
  // there is still one row, now with sound.
  expect(database.history.getTranscriptions()).toMatchObject([{ error_code: 'INTERRUPTED', has_audio: 1 }]);
  expect(kept()).toEqual([]);
});

it('lets go of a recording when its dictation is over', async () => {
  const { safe } = start();
  safe.keepRecording(STARTED_AT, 0, SOUND);
  // Deletes by moment alone, without asking the history.
  safe.releaseRecording(STARTED_AT);
  await expect.poll(kept).toEqual([]);
});
