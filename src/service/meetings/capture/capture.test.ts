/*
 * Drives a capture session against a real scratch folder with a clock moved by hand, and checks
 * the raw sound, the gaps and the records it leaves on disk. Chunks go in through write, finish
 * hands back the tracks, and recover then plays the next start by offering what a record names to
 * an archive callback. Writes reach the disk in the background, so several tests poll for a record
 * or a file before they go on. Positions in a file turn into time at 48,000 bytes per second.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, test, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { FileOwner } from '../../storage/files/fileOwner.ts';
import { ownersByNumber } from '../../storage/files/noteFileOwners.ts';
import { scratchFolder } from '../testing/madeAudio.ts';
import { CaptureFolder } from './captureFolder.ts';
import { CaptureRecovery } from './captureRecovery.ts';
import { type CaptureOptions, MeetingCaptureSession } from './meetingCaptureSession.ts';
import { MeetingDiagnosticsLog } from './meetingDiagnosticsLog.ts';
import type { CapturedTracks } from './records.ts';

/** 100 ms. */
const chunk = (value: number) => new Uint8Array(4800).fill(value);

/**
 * The clock stands still until a test moves it, so chunks written in a row arrive in the same
 * millisecond. Options come last and can replace the note or the clock.
 */
function startCapture(options: Partial<CaptureOptions> = {}, owners = ownersByNumber) {
  const clock = { now: 1000 };
  const folder = new CaptureFolder(scratchFolder(), owners);
  const capture = new MeetingCaptureSession({ folder, noteId: 7, now: () => clock.now, ...options });
  return { clock, folder, capture };
}

describe('a capture', () => {
  it('keeps each track in a private file, and refuses what comes after its end', async () => {
    const { capture } = startCapture({ systemAudio: 'none' });
    capture.write('mic', chunk(1));
    // Not awaited yet: the next write has to meet a capture that is still closing its files, and
    // is counted as dropped.
    const finishing = capture.finish();
    expect(capture.write('mic', chunk(2)).written).toBe(false);
    const { archiveTracks, stats } = await finishing;
    const pcmPath = archiveTracks.mic?.pcmPath ?? '';
    expect(archiveTracks).toEqual({
      system: null,
      mic: { pcmPath, startedAt: 1000, gaps: [], systemAudio: 'none' },
    });
    expect(new Uint8Array(readFileSync(pcmPath))).toEqual(chunk(1));
    expect(statSync(pcmPath).mode & 0o777).toBe(0o600);
    expect(stats.mic).toMatchObject({ chunks: 1, seconds: 0.1, droppedAfterStop: 1 });
    // The tracks are handed over once; a second finish has none left, so the same sound can't be
    // archived twice.
    expect((await capture.finish()).archiveTracks).toEqual({ system: null, mic: null });
  });

  // The chunks arrive at 1000, 1100 and 1200, so a cut at 1150 falls 50 ms into the second, which
  // is synthetic and thus a gap. Each half gets 0.05 s of that gap, at 0.1 in the earlier part and
  // at 0 in the later one. The later part starts at 1150 + 60,000 = 61,150.
  it('leaves what belongs to another note to that one, with a record for the next start', async () => {
    const { capture, clock, folder } = startCapture();
    for (const value of [1, 2, 3]) {
      capture.write('mic', chunk(value), { synthetic: value === 2 });
      clock.now += 100;
    }
    const { archiveTracks } = await capture.finish();
    const { earlier, later, forgetLater } = await capture.divide(archiveTracks, {
      noteId: 8,
      since: 1150,
      isAheadBy: 60_000,
    });
    const half = 2400;
    expect(readFileSync(earlier.mic?.pcmPath ?? '')).toEqual(Buffer.concat([chunk(1), chunk(2).slice(half)]));
    expect(readFileSync(later.mic?.pcmPath ?? '')).toEqual(Buffer.concat([chunk(2).slice(half), chunk(3)]));
    expect([earlier.mic?.gaps, later.mic?.gaps]).toEqual([
      [{ at: 0.1, seconds: expect.closeTo(0.05) }],
      [{ at: 0, seconds: expect.closeTo(0.05) }],
    ]);
    expect([later.mic?.startedAt, later.system, (await folder.recordNames()).length]).toEqual([
      61_150,
      null,
      2,
    ]);
    // The sound goes first and its record after it, as a record has to outlast the file it speaks
    // for.
    rmSync(later.mic?.pcmPath ?? '');
    await forgetLater();
    expect(await folder.recordNames()).toHaveLength(1);
  });

  it('fills only the time of a marked restart with silence', async () => {
    const { capture, clock } = startCapture();
    const writeAt = (now: number, isRestart: boolean) => {
      clock.now = now;
      if (isRestart) capture.markRestart('mic');
      return capture.write('mic', chunk(1)).paddedSeconds;
    };
    // The second restart comes 15 ms after the sound so far ends, which is 720 bytes and below the
    // 960 that are worth padding. The third chunk is 700 ms late but has no restart marked, and
    // one late chunk proves no loss.
    expect([writeAt(1000, true), writeAt(1115, true), writeAt(1900, false)]).toEqual([0, 0, 0]);
    capture.write('mic', chunk(0), { synthetic: true });
    // By now 0.4 s are written and the clock says 2.9 s, so 2.5 s are filled. They touch the
    // synthetic 0.1 s at 0.3, and both become one gap of 2.6 s.
    expect(writeAt(3900, true)).toBe(2.5);
    const { mic } = (await capture.finish()).archiveTracks;
    expect(mic?.gaps).toEqual([{ at: 0.3, seconds: 2.6 }]);
    expect(readFileSync(mic?.pcmPath ?? '').indexOf(1, 3 * 4800)).toBe(2.9 * 48_000);
  });

  it('makes up for sound that was lost on its way, and for none that is only late', async () => {
    const { capture, clock } = startCapture();
    let padded = 0;
    // Each step is 100 ms of sound, and delay says how much later than its time it arrives. The
    // clock ends where it would without delays, so the next call starts on time.
    const play = (seconds: number, delay: (step: number) => number = () => 0) => {
      const from = clock.now;
      for (let step = 1; step <= seconds * 10; step++) {
        clock.now = from + step * 100 + delay(step);
        padded += capture.write('mic', chunk(1)).paddedSeconds;
      }
      clock.now = from + seconds * 1000;
    };
    // A page that is busy for four seconds delivers all of them at once
    play(20, (step) => (step > 100 && step < 140 ? (140 - step) * 100 : 0));
    // One that catches up slowly is behind for half a minute
    play(60, (step) => Math.max(0, step < 100 ? step * 80 : 8000 - (step - 100) * 25));
    expect(padded).toBe(0);
    // From here on each chunk is 700 ms late. A stretch of at least three seconds must show that
    // delay and the next one confirm it, so ten seconds of sound are enough for the silence to be
    // put in.
    clock.now += 700;
    play(10);
    expect(padded).toBeCloseTo(0.7, 2);
    const { mic } = (await capture.finish()).archiveTracks;
    expect(statSync(mic?.pcmPath ?? '').size / 48_000).toBeCloseTo(90.7, 2);
  });

  it('dates a track by the sound that was held back at its start, also on record, and by none later', async () => {
    const { capture, clock, folder } = startCapture();
    const writeAt = (now: number, chunks: number) => {
      clock.now = now;
      for (let count = 0; count < chunks; count++) capture.write('mic', chunk(1));
    };
    writeAt(3000, 1);
    // The record on disk now says 3000, so the earlier start found below has to be written down
    // again.
    await expect.poll(() => folder.recordNames()).toHaveLength(1);
    // Before the last of these, 1.5 s of sound are already there at 3000, which puts the start at
    // 1500.
    writeAt(3000, 15);
    // Six seconds after the first chunk the start is settled. Otherwise the last of these 70 would
    // count back 8.5 s from 9000 and move it again.
    writeAt(9000, 70);
    expect((await capture.finish()).archiveTracks.mic?.startedAt).toBe(1500);
    const archive = vi.fn(async (_noteId: number | null, _tracks: CapturedTracks) => true);
    for (const name of await folder.recordNames()) await folder.recover(name, archive);
    expect(archive.mock.calls).toMatchObject([[7, { mic: { startedAt: 1500 } }]]);
  });

  it('goes on in the right place, after a gap, when the disk takes writes again', async () => {
    const onWriteFailure = vi.fn();
    const { capture, folder } = startCapture({ onWriteFailure });
    // A file in the folder's place makes the record fail, and with it the sound that waits for the
    // record.
    writeFileSync(folder.path, 'in the way');
    capture.write('system', chunk(1));
    // Without this wait the folder could be free again before the first write has failed.
    await expect.poll(() => onWriteFailure.mock.calls.length).toBe(1);
    rmSync(folder.path);
    capture.write('system', chunk(2));
    const { system } = (await capture.finish()).archiveTracks;
    // The second chunk keeps its own position, and the skipped 4800 bytes before it read as zeros.
    expect(readFileSync(system?.pcmPath ?? '')).toEqual(Buffer.concat([chunk(0), chunk(2)]));
    expect(system?.gaps).toEqual([{ at: 0, seconds: 0.1 }]);
  });

  it('leaves nothing when it is discarded', async () => {
    const { capture, folder } = startCapture();
    capture.write('mic', chunk(1));
    capture.write('system', chunk(1));
    await capture.discard();
    expect(readdirSync(folder.path)).toEqual([]);
  });

  it('that never ended is offered at every start until the archive has taken it', async () => {
    const { capture, folder } = startCapture();
    capture.write('mic', chunk(1));
    // The record is written before the sound file is made, and recover drops a record whose files
    // are all missing.
    await expect
      .poll(() => existsSync(folder.path) && readdirSync(folder.path).some((file) => file.endsWith('.pcm')))
      .toBe(true);
    const offered: unknown[] = [];
    // A refusal keeps the record for the second round; once that is accepted, the third finds
    // nothing to offer.
    for (const isTaken of [false, true, true]) {
      const archive = async (noteId: number | null, tracks: CapturedTracks) => {
        offered.push([noteId, tracks.mic?.startedAt, tracks.system]);
        return isTaken;
      };
      for (const name of await folder.recordNames()) await folder.recover(name, archive);
    }
    expect(offered).toEqual([
      [7, 1000, null],
      [7, 1000, null],
    ]);
    await capture.finish();
  });
});

test('what the archive could not take is offered again, but not while a meeting is on its way there', async () => {
  const { capture, folder } = startCapture();
  capture.write('mic', chunk(1));
  await expect.poll(() => folder.recordNames()).toHaveLength(1);
  // Set before start, which creates the interval. File access and polling still need real time, so
  // nothing else is faked.
  vi.useFakeTimers({ toFake: ['setInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const recoverRecording = vi.fn(async () => false);
  // The first look finds a meeting under way and offers nothing; the second one does. The offer at
  // the start doesn't ask.
  const isBusy = vi.fn(() => false).mockReturnValueOnce(true);
  const recovery = new CaptureRecovery({ folder, recoverRecording, isBusy, logger: silentLogger });
  await recovery.start();
  onTestFinished(() => recovery.stop());
  for (const [looks, offers] of [
    [1, 1],
    [2, 2],
  ]) {
    vi.advanceTimersByTime(10 * 60_000);
    await expect.poll(() => isBusy.mock.calls).toHaveLength(looks as number);
    await expect.poll(() => recoverRecording.mock.calls).toHaveLength(offers as number);
  }
  await capture.discard();
});

test.each<[string, FileOwner, Array<number | null>]>([
  ['has another number by now', 12, [12]],
  ['was purged', null, [null]],
  ['belongs to another database', undefined, []],
])('a recording that was cut short finds its note, which %s', async (_case, owner, offered) => {
  // Only the name on record leads to the owner under test. A 7 among the offers would mean that
  // the note's number was looked up instead.
  const owners = { nameOf: () => 'identity', ownerOf: (name: string) => (name === 'identity' ? owner : 7) };
  const { capture, folder } = startCapture({}, owners);
  capture.write('mic', chunk(1));
  await expect.poll(() => folder.recordNames()).toHaveLength(1);
  const recoverRecording = vi.fn(async () => false);
  await folder.recover((await folder.recordNames())[0] ?? '', recoverRecording);
  expect(recoverRecording.mock.calls.map(([noteId]: unknown[]) => noteId)).toEqual(offered);
  // The record stays in all three cases: the archive refused twice, and the unknown owner ended
  // recover before any offer.
  expect(await folder.recordNames()).toHaveLength(1);
  await capture.discard();
});

describe('the diagnostics log', () => {
  it('never holds what was said or who said it', () => {
    const log = new MeetingDiagnosticsLog({ directory: join(scratchFolder(), 'logs'), now: () => 0 });
    const deep = { email: 'a@b.c', kept: { count: 1, dropped: {} } };
    // The error text is kept but cut to 160 characters, while text, bytes and the nested email
    // vanish, as does an object with nothing in it.
    log.log('stop', { text: 'secret', bytes: chunk(1), ratio: Number.NaN, error: 'e'.repeat(200), deep });
    expect(JSON.parse(readFileSync(log.filePath ?? '', 'utf8'))).toEqual({
      t: '1970-01-01T00:00:00.000Z',
      event: 'stop',
      ratio: null,
      error: `${'e'.repeat(160)}…`,
      deep: { kept: { count: 1 } },
    });
  });

  it('keeps the newest three files, and never fails', () => {
    const directory = scratchFolder();
    // One entry takes about 45 bytes, so a second doesn't fit into 60 and each event gets a file
    // of its own. Taken off its object, log must also work when called alone.
    const { log } = new MeetingDiagnosticsLog({ directory, maxBytes: 60 });
    for (const event of ['a', 'b', 'c', 'd']) log(event);
    const events = readdirSync(directory).map((file) => [
      file,
      JSON.parse(readFileSync(join(directory, file), 'utf8')).event,
    ]);
    expect(Object.fromEntries(events)).toEqual({
      'meetings.log': 'd',
      'meetings.1.log': 'c',
      'meetings.2.log': 'b',
    });
    // A folder can't be appended to like a file, and that failure must not reach the caller.
    mkdirSync(join(directory, 'blocked.log'));
    expect(() => new MeetingDiagnosticsLog({ directory, fileName: 'blocked.log' }).log('e')).not.toThrow();
  });
});
