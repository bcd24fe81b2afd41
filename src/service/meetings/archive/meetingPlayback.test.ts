/*
 * Archives made tones in scratch folders, builds playback files from them and asks for those
 * through the media protocol handler. recordedNote sets up the archive, the player and the handler
 * around one session of two tracks, and collects the names of logged events, by which builds are
 * counted. The tests cover loudness, timeline, reuse of builds, reasons for refusal, byte ranges
 * and addresses that must lead nowhere.
 */
import { rmSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { playableUrl } from '../../../shared/meetings/mediaAddress.ts';
import { loudnessFrames } from '../../../shared/meetings/words/loudness.ts';
import { getFFmpegPath } from '../../speech/audio/ffmpegUtils.ts';
import { decoded, rawTrack, scratchFolder, tones } from '../testing/madeAudio.ts';
import { createMediaProtocolHandler, parseRange } from './mediaProtocolHandler.ts';
import { MeetingAudioArchive } from './meetingAudioArchive.ts';
import { MeetingPlayback, playbackPath } from './meetingPlayback.ts';

const START = 1_800_000_000_000;

async function recordedNote(ffmpeg: () => string | null = getFFmpegPath) {
  const archive = new MeetingAudioArchive({ root: scratchFolder() });
  // The call lasts two seconds at 300 Hz; the microphone starts half a second later and lasts four
  // at 3000 Hz. Both sound until second 2, and the session is 4.5 seconds long.
  const system = rawTrack(tones(2, [[0, 2]], 300), START);
  const session = (await archive.archive(1, { system, mic: rawTrack(tones(4, [[0, 4]], 3000), START + 500) }))
    ?.sessions[0];
  if (!session) throw new Error('Nothing was archived');
  const events: string[] = [];
  const playback = new MeetingPlayback({
    archive,
    getFFmpegPath: ffmpeg,
    log: (event) => events.push(event),
    logger: silentLogger,
  });
  const serve = createMediaProtocolHandler({ archive, playback });
  const ask = (path = `/meeting/1/${START}.m4a`, headers = {}, method = 'GET') =>
    serve({ url: new URL(path, 'https://app.test'), method, headers });
  return { archive, session, playback, events, ask };
}

test('the microphone is turned down under the call, and heard in full after it', async () => {
  const { session, playback } = await recordedNote();
  await playback.ensureNote(1);
  // The chained high-pass filters take out the 300 Hz call, so that the microphone's loudness is
  // what is measured.
  const mic = loudnessFrames(
    decoded(playbackPath(session), 'highpass=2000,highpass=2000,highpass=2000'),
    24_000,
  );
  // One frame before the microphone opens, one while the call sounds too, and one after the call
  // has ended.
  const [before, under, after] = [mic[2] ?? 0, mic[15] ?? 0, mic[42] ?? 0];

  expect(before).toBeLessThan(-60);
  expect(after - under).toBeGreaterThan(20);
  expect(after).toBeGreaterThan(-25);
});

test('each recording lies on the timeline of its note, and is built once while its tracks stay', async () => {
  const { archive, session, playback, events, ask } = await recordedNote();
  await archive.archive(1, { mic: rawTrack(tones(1), START + 60_000) });
  const [answer] = await Promise.all([playback.getPlayback(1), playback.getPlayback(1)]);
  const url = expect.stringMatching(/^orvane-media:\/\/meeting\/1\/\d+\.m4a\?v=\d+$/);

  expect(answer).toEqual({
    status: 'ready',
    originEpochMs: START,
    sessions: [
      { id: `${START}`, url, offsetSeconds: 0, durationSeconds: 4.5 },
      { id: `${START + 60_000}`, url, offsetSeconds: 60, durationSeconds: 1 },
    ],
  });
  expect((await ask(playableUrl(playback.describe(1).sessions[1]?.url ?? ''))).status).toBe(200);
  await playback.getPlayback(1);
  // Two sessions give two builds, though playback was asked for three times: the two calls at once
  // shared theirs, and the third found fresh files.
  expect(events).toHaveLength(2);

  // Dated back to before its tracks, the first file counts as stale, and it alone is built again.
  utimesSync(playbackPath(session), 1, 1);
  await playback.getPlayback(1);
  expect(events).toEqual(Array(3).fill('playback-built'));
});

test('a window is told why there is nothing to play', async () => {
  const { playback, ask } = await recordedNote(() => '/bin/false');
  // 0 is no note id, note 2 was never archived, and note 1 has audio but a program that only
  // fails.
  expect(await Promise.all([0, 2, 1].map((id) => playback.getPlayback(id)))).toEqual(
    ['invalid-note', 'no-audio', 'build-failed'].map((reason) => ({ status: 'unavailable', reason })),
  );
  expect((await ask()).status).toBe(404);

  const slow = await recordedNote();
  expect(await slow.playback.getPlayback(1, 0)).toEqual({ status: 'preparing' });
  // Joins the build that may still run, so that it ends within the test.
  await slow.playback.ensureNote(1);
});

// Both ends are inclusive, and the last is cut to 999. Null stands for a header that is not one
// plain byte range.
test.each([
  ['bytes=0-', [0, 999]],
  ['bytes=-500', [500, 999]],
  ['bytes=100-5000', [100, 999]],
  ...['bytes=-0', 'bytes=1000-', 'bytes=5-2'].map((header) => [header, 'unsatisfiable']),
  ...['bytes=0-1,5-6', 'bytes=-', 'items=0-1'].map((header) => [header, null]),
] as Array<[string, unknown]>)('of 1000 bytes %s asks for %j', (header, range) => {
  expect(parseRange(header, 1000)).toEqual(range);
});

test('a missing file is built for its first request, and a long one comes in pieces', async () => {
  const { session, ask } = await recordedNote();
  const first = await ask();
  expect([first.status, first.body?.length]).toEqual([200, statSync(playbackPath(session)).size]);

  // The new content is newer than the tracks, so the file still counts as fresh. Its repeating
  // letters reveal the offset: from byte 1 on it reads bca.
  writeFileSync(playbackPath(session), Buffer.alloc(3 << 20).fill('abc'));
  const part = await ask(undefined, { range: 'bytes=1-' });
  expect([part.status, part.headers?.['Content-Range']]).toEqual([206, `bytes 1-${1 << 18}/${3 << 20}`]);
  expect([part.body?.length, String(part.body?.slice(0, 3))]).toEqual([1 << 18, 'bca']);
  expect(await ask(undefined, { range: 'bytes=1-' }, 'HEAD')).toEqual({ status: 206, headers: part.headers });
  expect((await ask(undefined, { range: 'bytes=9999999-' })).status).toBe(416);
  expect((await ask(undefined, {}, 'POST')).status).toBe(405);
});

test('no address and no link leads to another file', async () => {
  const { session, ask } = await recordedNote();
  // In turn: a leading zero, an unknown session, no extension, a broken escape, an encoded slash
  // and a file of another kind.
  const strays = [
    `01/${START}.m4a`,
    '1/5.m4a',
    `1/${START}`,
    '1/%E0.m4a',
    `1/..%2F${START}.m4a`,
    '1/meta.json',
  ];
  for (const stray of strays) expect((await ask(`/meeting/${stray}`)).status, stray).toBe(404);

  const secret = join(scratchFolder(), 'secret');
  writeFileSync(secret, 'not audio');
  rmSync(playbackPath(session), { force: true });
  // statSync follows the link to a file newer than the tracks, so isFresh alone would take it for
  // a finished build.
  symlinkSync(secret, playbackPath(session));
  expect((await ask()).status).toBe(404);
});
