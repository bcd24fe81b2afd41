/*
 * Drives the download channels from end to end: a call enters through a fake hub, passes the real
 * downloader and leaves its file in a private temporary folder. A local HTTPS host plays the web
 * server and a stand-alone script plays yt-dlp, so no outside site is needed. `setUp` wires a
 * fresh registration for each call, while the host and the folder are shared by all tests, which
 * is why many of them end by checking that `leftovers()` is empty.
 */
import { appendFileSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import {
  AUDIO_HOST_NAME,
  redirectTo,
  serveAudio,
  stallHalfWay,
  startAudioHost,
} from '../../../../tests/servers/audioHost.ts';
import { playYtDlp, VIDEOS } from '../../../../tests/servers/playYtDlp.ts';
import { silentLogger } from '../../../shared/logger.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { scratchFolder } from '../../meetings/testing/madeAudio.ts';
import { RunningWork } from '../runningWork.ts';
import { privateTemp } from '../testing/privateTemp.ts';
import type { DownloadProgress, DownloadResult } from './downloads.ts';
import { AddressGuard, isPrivateIp } from './privateAddresses.ts';
import { registerUrlChannels } from './urlChannels.ts';
import { YT_DLP_NAME, YtDlpCopy } from './ytDlpCopy.ts';

const leftovers = privateTemp();
/**
 * Awaited at the top level, because `SITE` and `describe.each` read its port and proxy address
 * while the tests are still being collected, before a `beforeAll` would run.
 */
const host = await startAudioHost();
afterAll(() => host.stop());

const SOUND = Buffer.from('the sound');
const SITE = `https://${AUDIO_HOST_NAME}:${host.port}`;
/**
 * Sends the head and leaves the body open, so a refusal has to come from the headers alone.
 */
const headed =
  (headers: Record<string, string | number>): RequestListener =>
  (_request, response) =>
    response.writeHead(200, headers).flushHeaders();

// The redirects form one chain: a GET goes from /no-head to /2, /1 and the sound, which is three
// hops, and /4 adds a fourth in front, one too many. /huge announces 524,288,001 bytes, one above
// the limit.
for (const [path, serve] of Object.entries<RequestListener>({
  '/shows/Episode_12--final.mp3': serveAudio(SOUND),
  '/no-head': (request, response) =>
    request.method === 'HEAD' ? response.writeHead(405).end() : redirectTo('/2')(request, response),
  '/1': redirectTo('/shows/Episode_12--final.mp3'),
  '/2': redirectTo('/1'),
  '/4': redirectTo('/no-head'),
  '/to-http': redirectTo(`http://${AUDIO_HOST_NAME}/a.mp3`),
  '/to-literal': redirectTo('https://[::ffff:10.0.0.1]/a.mp3'),
  '/to-name': redirectTo('https://intranet.example/a.mp3'),
  '/page': headed({ 'Content-Type': 'text/HTML' }),
  '/huge': headed({ 'Content-Type': 'Video/MP4', 'Content-Length': (500 << 20) + 1 }),
  '/stall': stallHalfWay,
  '/silent': () => undefined,
}))
  host.paths.set(path, serve);

function setUp({ proxy = undefined as string | undefined, patienceMs = 20_000 } = {}) {
  const folder = scratchFolder();
  writeFileSync(join(folder, 'sound'), SOUND);
  const shipped = playYtDlp(join(folder, 'bin'), join(folder, 'sound'));
  const guard = new AddressGuard({
    resolve: async (name) =>
      ['127.0.0.1', ...(name === AUDIO_HOST_NAME ? [] : ['192.168.1.1'])].map((address) => ({
        address,
        family: 4,
      })),
    isPrivate: (address) => address !== '127.0.0.1' && isPrivateIp(address),
  });
  const { hub, call, callFrom, pushed } = fakeHub();
  const [work, logged] = [new RunningWork(), vi.fn()];
  const logger = { ...silentLogger, debug: logged, error: logged };
  const removeDownloads = registerUrlChannels(hub, {
    work,
    logger,
    network: { guard, proxyFor: () => proxy, patienceMs, ca: host.certificate },
    ytDlp: new YtDlpCopy({ logger, cacheDir: join(folder, 'cache'), findShipped: () => shipped.program }),
  });
  const quit = () => work.stop().then(removeDownloads);
  onTestFinished(async () => void (await quit()));
  const download = (address: string, id?: string) =>
    callFrom({} as ShellWindow, 'downloadUrlAudio', address, id) as Promise<
      DownloadResult & { code?: string; error?: string }
    >;
  const progress = () =>
    pushed.map(([, told]) => told as DownloadProgress).map(({ stage, percent }) => `${stage} ${percent}`);
  return { shipped, copy: join(folder, 'cache', YT_DLP_NAME), download, call, progress, logged, quit };
}

it('judges an address by its bytes', () => {
  const refused =
    `127.0.0.1 10.0.0.1 172.31.255.255 192.168.1.1 169.254.169.254 100.64.0.1 0.0.0.0 224.0.0.1 255.255.255.255 ::1 ::
    fd12::1 febf::1 ff02::1 ::ffff:7f00:1 ::7f00:1 ::127.0.0.1 0:0:0:0:0:ffff:127.0.0.1 64:ff9b::a00:1 0064:ff9b::c0a8:101`.split(
      /\s+/,
    );
  const allowed =
    '172.32.0.1 100.128.0.1 223.255.255.255 fec0::1 2001:db8::1 ::ffff:102:304 64:ff9b::102:304 fc::1 localhost'.split(
      ' ',
    );
  // Filtering the joined list checks both ways at once: a refused address that slips through is
  // missing, an allowed one that is caught is extra.
  expect([...refused, ...allowed].filter(isPrivateIp)).toEqual(refused);
});

describe.each([
  ['directly', undefined],
  ['through a proxy', host.env.https_proxy],
])('a file that is fetched %s', (_way, proxy) => {
  it('arrives after three redirects, for this user alone, and its address stays out of the log', async () => {
    const { download, progress, logged, call } = setUp({ proxy });
    const { tempPath, ...answer } = await download(
      `${SITE.replace('//', '//me:secret@')}/no-head?signature=secret`,
    );
    expect(answer).toEqual({
      success: true,
      title: 'Episode 12 final',
      durationSeconds: null,
      sizeBytes: SOUND.length,
    });
    expect([readFileSync(tempPath), statSync(tempPath).mode & 0o777]).toEqual([SOUND, 0o600]);
    // The complete body still reports 99, because 100 is kept for the ready stage.
    expect(progress().slice(-3)).toEqual(['downloading 0', 'downloading 99', 'ready 100']);
    expect(JSON.stringify(logged.mock.calls)).not.toContain('secret');
    expect([await call('deleteTempFile', tempPath), leftovers()]).toEqual([{ success: true }, []]);
  });

  it.each([
    ['ftp://example.org/a.mp3', 'INVALID_URL', 'Unsupported protocol: ftp:'],
    ['/to-http', 'INVALID_URL', 'Only HTTPS'],
    ['https://[::127.0.0.2]/a.mp3', 'SSRF_BLOCKED', 'private/internal'],
    ['/to-literal', 'SSRF_BLOCKED', 'private/internal'],
    ['/to-name', 'SSRF_BLOCKED', 'private/internal'],
    ['/4', 'DOWNLOAD_FAILED', 'Too many redirects'],
    ['/missing', 'DOWNLOAD_FAILED', 'HTTP 404'],
    ['/page', 'CONTENT_TYPE_INVALID', '(content-type: text/html)'],
    ['/huge', 'FILE_TOO_LARGE', '500 MB'],
  ])('is refused at %s', async (address, code, words) => {
    const answer = await setUp({ proxy }).download(address.startsWith('/') ? SITE + address : address);
    expect([answer, leftovers()]).toEqual([
      { success: false, code, error: expect.stringContaining(words) },
      [],
    ]);
  });

  it('gives up on a silent server, and ends at once when it is cancelled', async () => {
    const hasty = setUp({ proxy, patienceMs: 1000 });
    // /stall breaks off inside the body and /silent before the head; one patience covers both
    // waits, with a different message for each.
    const answers = await Promise.all([hasty.download(`${SITE}/stall`), hasty.download(`${SITE}/silent`)]);
    expect(answers.map(({ error }) => error)).toEqual(['Download stalled', 'Connection timed out']);

    // Ten minutes of patience rule out a timeout, so only the cancellation can end these two.
    const { download, call, progress } = setUp({ proxy, patienceMs: 600_000 });
    const [stalled, silent] = [download(`${SITE}/stall`, 'mine'), download(`${SITE}/silent`)];
    await expect.poll(progress).toContain('downloading 10');
    expect([call('cancelUrlDownload', 'mine'), (await stalled).code]).toEqual([
      { success: true },
      'DOWNLOAD_CANCELLED',
    ]);
    // Success without an id shows that the silent download was still registered after the named
    // cancel, and that such a call ends whatever remains.
    expect([call('cancelUrlDownload'), (await silent).code, leftovers()]).toEqual([
      { success: true },
      'DOWNLOAD_CANCELLED',
      [],
    ]);
  });
});

it('deletes no file but its own', async () => {
  const { call } = setUp();
  // Each path fails a different test: the first by its own name, the link because its real file is
  // named theirs.txt, and the file at `${link}2` because it lies outside the temporary folder.
  const [theirs, link] = [join(tmpdir(), 'theirs.txt'), join(scratchFolder(), 'orvane-url-link')];
  writeFileSync(theirs, 'kept');
  symlinkSync(theirs, link);
  writeFileSync(`${link}2`, '');
  for (const path of [theirs, link, `${link}2`])
    expect(await call('deleteTempFile', path)).toMatchObject({ error: 'Not a Orvane temp file' });
  expect(readFileSync(theirs, 'utf8')).toBe('kept');
});

describe('a video', () => {
  const watch = (id: string) => `https://youtu.be/${id}`;

  it('is fetched by its id alone, and a quit removes what no window deleted', async () => {
    const { download, shipped, copy, progress, quit } = setUp();
    const { tempPath, ...answer } = await download(
      `http://m.youtube.com/watch?v=${VIDEOS.talk}&list=x --exec`,
    );
    // 21,600 seconds are exactly six hours, the longest duration that is still accepted.
    expect(answer).toEqual({
      success: true,
      title: 'A talk',
      durationSeconds: 21_600,
      sizeBytes: SOUND.length,
    });
    expect([readFileSync(tempPath), statSync(tempPath).mode & 0o777, leftovers().length]).toEqual([
      SOUND,
      0o600,
      1,
    ]);
    expect(progress()).toEqual(['resolving 0', 'downloading 0', 'downloading 42', 'ready 100']);
    // The first run reads the metadata and the second fetches the audio. The pattern is anchored
    // at its end, so neither the list nor the --exec of the pasted address may follow the id.
    expect(shipped.calls()[1]).toMatch(
      new RegExp(`^${copy} --ignore-config .* https://www.youtube.com/watch\\?v=${VIDEOS.talk}$`),
    );
    await quit();
    expect(leftovers()).toEqual([]);
  });

  it.each([
    ['https://www.youtube.com/playlist?list=x', 'PLAYLIST_URL'],
    [watch('tooShort00'), 'INVALID_URL'],
    [`https://youtube.com/live/${VIDEOS.live}`, 'VIDEO_UNAVAILABLE'],
    [watch(VIDEOS.gone), 'VIDEO_UNAVAILABLE'],
    [watch(VIDEOS.blocked), 'YOUTUBE_BLOCKED'],
    [watch(VIDEOS.long), 'FILE_TOO_LARGE'],
    [watch(VIDEOS.huge), 'FILE_TOO_LARGE'],
  ])('at %s answers %s', async (address, code) => {
    expect([(await setUp().download(address)).code, leftovers()]).toEqual([code, []]);
  });

  it('that does not fit on the disk says so', async () => {
    expect(await setUp().download(watch(VIDEOS.filling))).toMatchObject({
      code: 'DOWNLOAD_FAILED',
      messageKey: 'notes.upload.diskFull',
    });
  });

  it('has yt-dlp update itself when the site has changed, and never runs a copy that somebody else changed', async () => {
    const { download, shipped, copy } = setUp();
    const runs = () =>
      shipped.calls().map((call) => (call.includes('--update-to') ? 'update' : call.split(' ')[0]));
    expect((await download(watch(VIDEOS.changed))).title).toBe('A talk');
    appendFileSync(copy, '# planted');
    await download(watch(VIDEOS.talk));
    // The first download runs the copy for the metadata, which fails, updates it, reads the
    // metadata again and fetches the audio. After the appended bytes, both runs of the second
    // download use the shipped program.
    expect(runs()).toEqual([copy, 'update', copy, copy, shipped.program, shipped.program]);
  });

  it('leaves no file and no process when it is cancelled', async () => {
    const { download, call, progress, shipped } = setUp();
    const answer = download(watch(VIDEOS.endless));
    await expect.poll(progress).toContain('downloading 42');
    // Seen running first, so the final false means that the process has ended, not that it never
    // started.
    expect(shipped.isChildRunning()).toBe(true);
    // The download was given no id, and the first unnamed one is numbered 1.
    call('cancelUrlDownload', 'dl-1');
    expect([(await answer).code, leftovers()]).toEqual(['DOWNLOAD_CANCELLED', []]);
    await expect.poll(shipped.isChildRunning).toBe(false);
  });
});
