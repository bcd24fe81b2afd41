/*
 * Exercises the history channels from request to result, through a fake hub, a test database and
 * real files in a folder. Each test gets a new hub, archive and retention that share one audio
 * manager, and checks three things against each other: the answer, the rows or files left behind,
 * and the broadcasts collected in hub.pushed. Broadcasts arrive a turn after the answer, so tests
 * await nextTurn before looking at them. States that the channels do not produce, such as old rows
 * or aged files, are set up by direct SQL and by changing file times.
 */
import { existsSync, mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { TranscriptionItem } from '../../../shared/bridge/history.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { AudioStorageManager } from './audioStorageManager.ts';
import { DictationArchive } from './dictationArchive.ts';
import { DictationRetention } from './dictationRetention.ts';
import { registerHistoryChannels } from './historyChannels.ts';

/**
 * Three bytes, which is where the totalBytes of 3 in the storage usage comes from.
 */
const SOUND = new Uint8Array([1, 2, 3]);
/**
 * Half an hour before midnight UTC, so that in the test's time zone it falls on the next day and a
 * name built from UTC would show.
 */
const SPOKEN_AT = '2024-03-05T23:30:00.250Z';

const bed = storageTestBed();
const revealPath = vi.fn(async () => true);
let hub: ReturnType<typeof fakeHub>;
let retention: DictationRetention;
/** Requests of a test come from no window, so that this is the pill's. */
let pill: ShellWindow | null;

beforeEach(() => {
  // The sign in Etc zone names is reversed: GMT-2 is two hours ahead of UTC. Pinning it makes the
  // file names the same on every machine.
  vi.stubEnv('TZ', 'Etc/GMT-2');
  hub = fakeHub();
  pill = null;
  const { history } = bed.database;
  const audio = new AudioStorageManager(bed);
  // One set of needs for archive, retention and channels, so all three act on the same rows, files
  // and broadcasts.
  const needs = { history, audio, push: hub.hub.push, logger: bed.logger };
  retention = new DictationRetention(needs);
  const archive = new DictationArchive(needs);
  registerHistoryChannels(hub.hub, {
    rebuildCounters: async () => undefined,
    ...needs,
    archive,
    retention,
    // Passed as a function, so that a test can change the pill after the channels are registered.
    pill: () => pill,
    revealPath,
  });
});
afterEach(() => {
  // Ends the sweep interval that the constructor started, which would otherwise outlast the test.
  retention.stop();
  vi.unstubAllEnvs();
});

const folder = () => join(bed.userData, 'audio');
/**
 * Sorted, because the order in which a directory lists its files is not guaranteed.
 */
const files = () => readdirSync(folder()).sort();
const exec = (sql: string) => bed.database.db?.exec(sql);
const list = (...values: unknown[]) => hub.call('getTranscriptions', ...values) as TranscriptionItem[];

function save(text: string, options: object = {}): TranscriptionItem {
  const saved = hub.call('saveTranscription', text, null, options) as { transcription: TranscriptionItem };
  return saved.transcription;
}
/**
 * Leaves a dictation with its recording on disk and an empty list of broadcasts. The turn must
 * pass before the list is emptied, or the deferred onTranscriptionAdded would land in the test's
 * own expectations.
 */
async function saveWithAudio(text = 'text', options: object = { analyticsOccurredAt: SPOKEN_AT }) {
  const { id } = save(text, options);
  await hub.call('saveTranscriptionAudio', id, SOUND, { durationMs: 900, provider: 'local', model: '' });
  await nextTurn();
  hub.pushed.length = 0;
  return id;
}
/**
 * Sets the file's times back by whole days. utimesSync counts in seconds, hence the division by
 * 1000 and the 86,400 seconds a day.
 */
const aged = (name: string, days: number) => {
  const time = Date.now() / 1000 - days * 86_400;
  utimesSync(join(folder(), name), time, time);
};

describe('a dictation', () => {
  it('is stored, answered, and then told to the windows', async () => {
    const row = save('Hello', {
      status: 'failed',
      errorCode: 'OFFLINE',
      routeKind: 'translation',
      clientTranscriptionId: 'mine',
      analyticsOccurredAt: SPOKEN_AT,
    });
    expect(row).toMatchObject({
      text: 'Hello',
      raw_text: null,
      timestamp: '2024-03-05 23:30:00.250Z',
      status: 'failed',
      error_code: 'OFFLINE',
      route_kind: 'translation',
      client_transcription_id: 'mine',
      has_audio: 0,
    });
    // Nothing may be pushed while the answer is still on its way; one turn later the same row
    // arrives.
    expect(hub.pushed).toEqual([]);
    await nextTurn();
    expect(hub.pushed).toEqual([['onTranscriptionAdded', row]]);
    // The repeated client id is refused by the database, and the list still holds the one
    // dictation.
    expect(() => save('Again', { clientTranscriptionId: 'mine' })).toThrow(/UNIQUE/);
    expect(list()).toHaveLength(1);
  });

  it('is listed newest first, a discarded one only when asked for', () => {
    save('now');
    // Saved after "now" but spoken in 2024, so the order proves to follow the time of speaking and
    // not the id.
    save('old', { analyticsOccurredAt: SPOKEN_AT });
    // A date that cannot be read does not stop the dictation from being saved.
    save('cancelled', { status: 'discarded', analyticsOccurredAt: 'no date' });
    const texts = (...values: unknown[]) => list(...values).map(({ text }) => text);
    expect(texts()).toEqual(['now', 'old']);
    expect(texts(50, { includeDiscarded: true })).toContain('cancelled');
    // Sixty more rows exceed the default limit of 50, which an explicit 5 then overrides.
    for (let count = 0; count < 60; count++) save('more');
    expect([texts().length, texts(5).length]).toEqual([50, 5]);
  });

  it('is deleted with its recording', async () => {
    const id = await saveWithAudio();
    expect(hub.call('deleteTranscription', id)).toEqual({ success: true, id });
    // The second deletion finds nothing, and only the first one is broadcast below.
    expect(hub.call('deleteTranscription', id)).toEqual({ success: false, id });
    await nextTurn();
    expect(hub.pushed).toEqual([['onTranscriptionDeleted', { id }]]);
    // An id that is not a number must not match a file by accident: the foreign file stays.
    writeFileSync(join(folder(), 'mine.txt'), '');
    hub.call('deleteTranscription', Number.NaN);
    expect(files()).toEqual(['mine.txt']);
  });

  it('is counted anew when its text changes or a retry completes it', () => {
    const ids = ['one', 'two', 'three'].map((text) => save(text, { status: 'failed' }).id);
    const { history } = bed.database;
    const counted = () => {
      const state = bed.database.sql(
        'SELECT scanned_through_transcription_id FROM analytics_history_backfill_state',
      );
      return state.pluck().get();
    };
    // Puts the mark at 50, past all three rows, so that any step back is visible.
    exec('INSERT INTO analytics_history_backfill_state VALUES (1, 1, 50)');
    // The same text again, and below it a discard, both leave the mark where it is.
    expect(hub.call('updateTranscriptionText', ids[2], 'three', null)).toMatchObject({ success: true });
    history.updateTranscriptionStatus(ids[1] as number, 'discarded');
    expect(counted()).toBe(50);
    expect(hub.call('updateTranscriptionText', ids[2], 'drei', null)).toMatchObject({
      transcription: { text: 'drei' },
    });
    // The third row changed, so the mark falls to 2 and that row will be scanned again; completing
    // the second row then takes it to 1.
    expect(counted()).toBe(2);
    history.updateTranscriptionStatus(ids[1] as number, 'completed');
    expect(counted()).toBe(1);
  });

  it('keeps each text that another hearing replaces, and changes places with it', async () => {
    // Starts with an empty text, which the first hearing replaces without keeping it: former_texts
    // stays null.
    const { id } = save('', { status: 'failed', errorMessage: 'Timed out' });
    const hear = (text: string) =>
      hub.call('completeTranscription', id, { text, rawText: `${text}?`, provider: 'local', model: 'base' });
    const restore = () =>
      (hub.call('restoreFormerText', id) as { transcription: TranscriptionItem }).transcription.text;
    expect(hear('good')).toMatchObject({
      success: true,
      transcription: {
        text: 'good',
        raw_text: 'good?',
        status: 'completed',
        error_message: null,
        former_texts: null,
      },
    });
    for (const text of ['bad', 'bad', 'worse']) hear(text);
    // After the hearings "worse" stands in the row with good, bad behind it. Each call takes the
    // last of the list and puts the replaced text in front, so the third brings "worse" back and
    // the fourth starts over at "bad".
    expect([restore(), restore(), restore(), restore()]).toEqual(['bad', 'good', 'worse', 'bad']);
    await nextTurn();
    // The raw text has to travel with its text, so the last broadcast carries "bad?" too.
    expect(hub.pushed.at(-1)).toEqual([
      'onTranscriptionUpdated',
      expect.objectContaining({ raw_text: 'bad?' }),
    ]);
    hub.call('deleteTranscription', id);
    // A hearing that comes back after the deletion fails and does not bring the row back.
    expect(hear('late')).toMatchObject({ success: false });
    expect(list()).toEqual([]);
  });

  it('is not half stored on a full disk, and the failure reaches the window', () => {
    save('kept');
    // SQLite does not lower the limit below the present size, so the database keeps its pages but
    // cannot grow, as on a full disk.
    bed.database.db?.pragma('max_page_count = 1');
    expect(() => save('x'.repeat(1e6))).toThrow(/full/);
    // Saving throws to the caller, whereas this channel answers with success: false. Either way
    // the stored text stays as it was.
    expect(hub.call('updateTranscriptionText', 1, 'x'.repeat(1e6), null)).toMatchObject({ success: false });
    expect(list().map(({ text }) => text)).toEqual(['kept']);
  });
});

describe('a recording', () => {
  it('is named by the local time of its dictation, and its row says so once it is on the disk', async () => {
    const { id, client_transcription_id } = save('text', { analyticsOccurredAt: SPOKEN_AT });
    await nextTurn();
    hub.pushed.length = 0;
    // 23:30 UTC on the 5th is 01:30 on the 6th two hours further east, and the client id ends the
    // name.
    const path = join(folder(), `Orvane-2024-03-06-01-30-00-${client_transcription_id}.webm`);
    const metadata = { durationMs: 900, provider: 'local', model: '' };
    expect(await hub.call('saveTranscriptionAudio', id, SOUND, metadata)).toEqual({ success: true, path });
    const row = hub.call('getTranscriptionById', id);
    // The empty model in the metadata is stored as null.
    expect(row).toMatchObject({ has_audio: 1, audio_duration_ms: 900, provider: 'local', model: null });
    expect(hub.pushed).toEqual([['onTranscriptionUpdated', row]]);
    expect(hub.call('getAudioPath', id)).toBe(path);
    expect(new Uint8Array((await hub.call('getAudioBuffer', id)) as Buffer)).toEqual(SOUND);
    expect(await hub.call('showAudioInFolder', id)).toEqual({ success: true });
    expect(revealPath).toHaveBeenCalledWith(path);
    expect(hub.call('getAudioStorageUsage')).toEqual({ fileCount: 1, totalBytes: 3, unheardCount: 0 });

    // Deleting the recording alone keeps the row but clears its flag and provider, and the file
    // can then be neither read nor shown.
    expect(hub.call('deleteTranscriptionAudio', id)).toEqual({ success: true });
    expect(hub.call('getTranscriptionById', id)).toMatchObject({ has_audio: 0, provider: null });
    expect(await hub.call('getAudioBuffer', id)).toBeNull();
    expect(await hub.call('showAudioInFolder', id)).toEqual({ success: false });
  });

  it('is never written outside its folder, whatever id a page names', async () => {
    // Only a positive whole number passes; even the string '1' is refused, although it looks like
    // an id.
    for (const id of ['x/../../../escaped', '1', 1.5, 0, -1, null]) {
      expect(await hub.call('saveTranscriptionAudio', id, SOUND)).toEqual({ success: false });
    }
    // Checks the place the first id points to as well as the folder itself.
    expect([files(), existsSync(join(bed.userData, 'escaped'))]).toEqual([[], false]);
  });

  it('does not outlive a dictation that is deleted while it is written', async () => {
    const { id } = save('text');
    // Deliberately not awaited, so that the deletion happens while the save is still pending. The
    // save then finds no row, removes its own file and answers with failure.
    const saving = hub.call('saveTranscriptionAudio', id, SOUND);
    hub.call('deleteTranscription', id);
    expect(await saving).toEqual({ success: false });
    expect(files()).toEqual([]);
  });

  it('of an earlier version is found, and not mistaken for one with a longer id', () => {
    // With the mark at 13, rows 1, 3 and 13 own files named by their number, while row 14 is past
    // it and goes by its client id.
    exec(`
      INSERT INTO transcriptions (id, text) VALUES (1, ''), (3, ''), (13, ''), (14, '');
      UPDATE numbered_files SET up_to = 13`);
    // 13.webm also ends in 3, so a search by a loose ending would give it to row 3. Row 1 has no
    // file at all.
    for (const name of ['13.webm', 'Orvane-3.webm', '14.webm']) writeFileSync(join(folder(), name), name);
    // The last one's number was given out by another database
    expect([13, 3, 1, 14].map((id) => hub.call('getAudioPath', id))).toEqual([
      join(folder(), '13.webm'),
      join(folder(), 'Orvane-3.webm'),
      null,
      null,
    ]);
    // Deleting row 14 leaves 14.webm in place, because that file is not its own; deleting row 13
    // takes 13.webm with it.
    expect(hub.call('deleteTranscription', 14)).toEqual({ success: true, id: 14 });
    expect(hub.call('deleteTranscription', 13)).toEqual({ success: true, id: 13 });
    expect(files()).toEqual(['14.webm', 'Orvane-3.webm']);
  });

  it('keeps its name inside the folder, whatever identity a page gives the dictation', async () => {
    // A client id full of path characters still gives one file in the folder, and the recording
    // can be read back by the same id.
    const { id } = save('text', { clientTranscriptionId: '../../*escaped' });
    expect(await hub.call('saveTranscriptionAudio', id, SOUND)).toMatchObject({ success: true });
    expect(files()).toHaveLength(1);
    expect(new Uint8Array((await hub.call('getAudioBuffer', id)) as Buffer)).toEqual(SOUND);
  });
});

it('clearing the history takes recordings and counters, and those of a dictation under way', async () => {
  await saveWithAudio();
  // Adds a counter that must go and an old mark from 2020 that must move forward.
  exec(`
    INSERT INTO analytics_events (event_id, occurred_at, local_date, word_count, mode) VALUES ('a', 'b', 'c', 1, 'local');
    INSERT INTO analytics_device_clear_state VALUES (1, '2020-01-01T00:00:00.000Z');`);
  const before = new Date().toISOString();
  expect(hub.call('clearTranscriptions')).toEqual({ cleared: 1, success: true });
  await nextTurn();
  expect(hub.pushed).toEqual([['onTranscriptionsCleared', { cleared: 1 }], ['onAnalyticsChanged']]);
  expect([files(), list(), bed.database.sql('SELECT * FROM analytics_events').all()]).toEqual([[], [], []]);
  const mark = bed.database
    .sql<string>('SELECT cleared_through FROM analytics_device_clear_state')
    .pluck()
    .get();
  // Both are ISO timestamps in UTC, so comparing them as text compares the times; the first check
  // covers a missing mark.
  expect(mark && mark >= before).toBe(true);
});

it('deleting all recordings keeps the dictations, and one that resists does not keep the others', async () => {
  await saveWithAudio();
  // A directory with the name of a recording cannot be removed like a file, which makes it the one
  // that resists.
  mkdirSync(join(folder(), 'Orvane-99.webm'));
  expect(hub.call('deleteAllAudio')).toEqual({ deleted: 2 });
  expect(files()).toEqual(['Orvane-99.webm']);
  expect(list()).toMatchObject([{ has_audio: 0 }]);
});

describe('the time that things are kept', () => {
  // Takes unknown values, so that tests can also send settings that are not numbers.
  const days = (transcriptRetentionDays: unknown, audioRetentionDays: unknown) =>
    hub.call('syncRetentionSettings', { transcriptRetentionDays, audioRetentionDays });

  it('deletes old dictations with their recordings and counters', async () => {
    const old = await saveWithAudio('old');
    await saveWithAudio('new');
    // Ages the row by created_at, which retention goes by. Its time of speaking is in 2024 for
    // both dictations and does not matter here.
    exec(`
      UPDATE transcriptions SET created_at = datetime('now', '-8 days') WHERE id = ${old};
      INSERT INTO analytics_events (event_id, occurred_at, local_date, word_count, mode, created_at) VALUES
        ('a', 'b', 'c', 1, 'local', datetime('now', '-8 days')), ('d', 'e', 'f', 1, 'local', datetime('now'));`);
    const recordings = { fileCount: 0, totalBytes: 0 };
    // No recording counts as expired, since the files were written just now; the old dictation's
    // file goes because its row does.
    expect(hub.call('countExpiredHistory', 7)).toEqual({ dictations: 1, counters: 1, recordings });
    // Zero switches the sweep of recordings off, so only dictations and counters are judged by
    // age.
    await days(7, 0);
    expect(hub.pushed).toEqual([['onTranscriptionDeleted', { id: old }], ['onAnalyticsChanged']]);
    expect(list()).toMatchObject([{ text: 'new' }]);
    expect(files()).toHaveLength(1);
    expect(bed.database.sql('SELECT event_id FROM analytics_events').pluck().all()).toEqual(['d']);
  });

  it('deletes old recordings, and what a crash left of one, but none whose words stand nowhere else', async () => {
    const old = await saveWithAudio('old');
    await saveWithAudio('new');
    const failed = await saveWithAudio('');
    // Failed and without text, so the recording is the only trace of what was said.
    exec(`UPDATE transcriptions SET status = 'failed' WHERE id = ${failed}`);
    aged(basename(hub.call('getAudioPath', failed) as string), 31);
    aged(basename(hub.call('getAudioPath', old) as string), 31);
    // A temporary file like one left behind when writing breaks off.
    writeFileSync(join(folder(), 'Orvane-7.webm.tmp'), '');
    aged('Orvane-7.webm.tmp', 31);
    // Of the three aged files only the one of "old" is counted: the failed dictation's is kept,
    // and the temporary file is swept without being announced.
    const recordings = { fileCount: 1, totalBytes: SOUND.length };
    expect(hub.call('countExpiredHistory', 30)).toEqual({ dictations: 0, counters: 0, recordings });
    await days(0, 30);
    // The transcripts themselves all stay; only the flag of the dictation whose recording went is
    // cleared.
    expect(
      list(50)
        .map((row) => [row.text, row.has_audio])
        .sort(),
    ).toEqual([
      ['', 1],
      ['new', 1],
      ['old', 0],
    ]);
    expect(files()).toHaveLength(2);
    expect(hub.call('getAudioStorageUsage')).toMatchObject({ fileCount: 2, unheardCount: 1 });
  });

  it('deletes what is left of a deleted dictation, and nothing of another database', async () => {
    await saveWithAudio('deleted');
    const [left] = files();
    // Deletes the rows past the archive, so that the recording stays behind without an owner.
    exec('DELETE FROM transcriptions');
    const others = ['Orvane-7.webm', 'Orvane-of-another.webm'];
    for (const name of others) writeFileSync(join(folder(), name), '');
    for (const name of [left as string, ...others]) aged(name, 31);
    // All three files are old enough, but only the one that came from this database is counted,
    // and later deleted.
    expect(hub.call('countExpiredHistory', 30)).toMatchObject({ recordings: { fileCount: 1 } });
    await days(0, 30);
    expect(files()).toEqual(others);
    expect(new AudioStorageManager(bed).countOthers()).toBe(2);
  });

  it('counts only when the pill says so, and then once, even by the defaults', async () => {
    await saveWithAudio();
    const [name] = files();
    aged(name as string, 31);
    // The request comes from no window, so with any window set as the pill it is ignored and the
    // aged file stays.
    pill = {} as ShellWindow;
    await days(0, 30);
    expect(files()).toHaveLength(1);
    pill = null;
    // Neither value is usable, yet the sweep runs, because the first accepted settings count even
    // if they equal the defaults. By those a recording of 31 days goes.
    await days('nonsense', -1);
    expect(files()).toEqual([]);

    await saveWithAudio();
    const [newer] = files();
    aged(newer as string, 31);
    // Neither 30.9 nor null below changes the settings, so no sweep follows and the aged file
    // remains.
    await days(0, 30.9);
    expect(files()).toHaveLength(1);
    await days(0, null);
    expect(files()).toHaveLength(1);
    // A number given as a string is accepted; seven days is a real change, so the sweep runs and
    // takes the file.
    await days(0, '7');
    expect(files()).toEqual([]);
  });
});
