/*
 * Runs the whole update feature against a local feed server, with a small shell script as the
 * installed AppImage in a temporary folder. `beforeEach` prepares the file, the feed and the
 * environment, and `startApplication` then builds the updates on a fake hub. The tests act through
 * hub calls, as a window would, and judge by the returned state, the pushed states and the files
 * on disk. Both ways to relaunch are mocks, so no test restarts itself. The environment has to be
 * in place before `startApplication` is called.
 */
import { spawn } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { startUpdateFeed, type UpdateFeed } from '../../../tests/servers/updateFeed.ts';
import type { UpdateRestartResult, UpdateState } from '../../shared/bridge/applicationRecords.ts';
import { silentLogger } from '../../shared/logger.ts';
import { fakeHub } from '../core/hub/testing/fakeHub.ts';
import { relaunchOnceGone } from '../windows/launch/relaunch.ts';
import { createUpdates } from './createUpdates.ts';

let folder: string;
let appImage: string;
let feed: UpdateFeed;
/** Whether a dictation runs. */
let isBusy: boolean;
/** Whether a window waits for an answer. */
let isAwaited: boolean;
/**
 * Kept apart because they answer different events: the first follows the installation of a
 * downloaded release, the second a version that was put in place from outside.
 */
const [relaunch, relaunchAsItStands] = [vi.fn(), vi.fn()];

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-updates-'));
  mkdirSync(join(folder, 'applications'));
  appImage = join(folder, 'applications', 'Orvane.AppImage');
  writeFileSync(appImage, madeAppImage('1.2.3'));
  chmodSync(appImage, 0o755);
  feed = await startUpdateFeed();
  // APPDIR names the same folder that `startApplication` uses as its source by default. A later
  // test points it elsewhere, and the AppImage then no longer counts as this application's own.
  for (const [name, value] of Object.entries({ ...feed.env, APPIMAGE: appImage, APPDIR: folder })) {
    vi.stubEnv(name, value);
  }
  isBusy = false;
  isAwaited = false;
});
afterEach(async () => {
  // Real timers return before the feed is stopped, so that nothing awaited there hangs on a faked
  // clock.
  vi.useRealTimers();
  vi.unstubAllEnvs();
  relaunch.mockReset();
  relaunchAsItStands.mockReset();
  await feed.stop();
  rmSync(folder, { recursive: true });
});

/** Notes the version that was started. */
const madeAppImage = (version: string) => `#!/bin/sh\necho ${version} "$@" > '${folder}/started'\n`;
const installed = () => readFileSync(appImage, 'utf8');

/** The application as it starts from the AppImage, and what its windows see of the updates. */
function startApplication(source = folder) {
  const { hub, call, pushed } = fakeHub();
  const updates = createUpdates({
    platform: 'linux',
    userData: folder,
    version: '1.2.3',
    hub,
    isBusy: () => isBusy,
    isAwaited: () => isAwaited,
    relaunch,
    relaunchAsItStands,
    logger: silentLogger,
    folders: { source, resources: null },
  });
  const state = () => call('updatesGetState') as UpdateState;
  return {
    updates,
    state,
    call: (name: string, ...values: unknown[]) => call(name, ...values) as Promise<UpdateState>,
    restart: () => call('updatesRestart') as Promise<UpdateRestartResult>,
    // Polls the state, because a check or download goes on after the call that began it has
    // answered.
    reached: (status: UpdateState['status']) => vi.waitUntil(() => state().status === status),
    // May hold the same status several times in a row, as progress is pushed too.
    shown: () => pushed.map(([, shown]) => (shown as UpdateState).status),
  };
}

it('brings a release from the feed to the screen', async () => {
  // Versions compare by number: 1.10.0 is newer than 1.2.3, although as text it would sort before
  // it.
  feed.publish('1.10.0', madeAppImage('1.10.0'));
  const { call, reached, restart, shown } = startApplication();
  expect(await call('updatesCheck')).toMatchObject({ status: 'downloading', version: '1.10.0', percent: 0 });
  await reached('ready');
  // A finished download is only staged; the installed file changes at the restart.
  expect(installed()).toBe(madeAppImage('1.2.3'));

  // Plays the old application. The new one may start only when this process is gone, so it is
  // killed after the relaunch has been asked for.
  const old = spawn('sleep', ['30']);
  relaunch.mockImplementation(() => {
    relaunchOnceGone({
      pid: old.pid ?? 0,
      execPath: '',
      execArgv: [],
      argv: ['', 'again'],
      starter: appImage,
    });
    old.kill();
  });
  expect(await restart()).toMatchObject({ result: 'installed', state: { status: 'ready', percent: 100 } });
  await vi.waitUntil(() => existsSync(join(folder, 'started')));
  // The shell creates the file before `echo` writes into it, so its existence is not enough and
  // the content is polled.
  await expect.poll(() => readFileSync(join(folder, 'started'), 'utf8')).toBe('1.10.0 again\n');
  expect(readdirSync(join(folder, 'applications'))).toEqual(['Orvane.AppImage']);
  // The set drops the repeats that progress causes and keeps the order of first appearance.
  expect([...new Set(shown())]).toEqual(['checking', 'downloading', 'ready']);
});

it('installs a downloaded release when the application ends, once', async () => {
  feed.publish('2.0.0', 'new');
  const { updates, call, reached } = startApplication();
  await call('updatesCheck');
  await reached('ready');
  await updates.stop();
  // Ending the application installs the release but relaunches nothing, and the new file is
  // executable like the one it replaced.
  expect([installed(), statSync(appImage).mode & 0o777, relaunch.mock.calls]).toEqual(['new', 0o755, []]);
  // Another content marks the file, so a second installation by the second `stop` would show.
  writeFileSync(appImage, 'newer');
  await updates.stop();
  expect(installed()).toBe('newer');
});

it('leaves the program as it is when it restarts for another reason', async () => {
  feed.publish('2.0.0', 'new');
  const { call, reached, updates } = startApplication();
  await call('updatesCheck');
  await reached('ready');
  // Has to come before `stop`, which would otherwise install the staged release.
  updates.deferInstallOnQuit();
  await updates.stop();
  expect(installed()).toBe(madeAppImage('1.2.3'));
});

it('only announces a release while the user wants to decide, and remembers that', async () => {
  feed.publish('2.0.0', 'new');
  const { call, reached } = startApplication();
  // The text 'true' is not the boolean, and the outcome is that automatic installation goes off.
  expect(await call('updatesSetAutoInstall', 'true')).toMatchObject({ status: 'idle', autoInstall: false });
  expect(readFileSync(join(folder, 'updates.json'), 'utf8')).toBe(
    '{\n  "version": 1,\n  "autoInstall": false\n}',
  );
  expect(await call('updatesCheck')).toMatchObject({ status: 'available', version: '2.0.0', percent: null });
  expect(await call('updatesDownload')).toMatchObject({ status: 'downloading', percent: 0 });
  await reached('ready');

  // A second start over the same folder reads the stored choice, so the release is only announced
  // again. Turning the choice on then begins the waiting download without a further request.
  const next = startApplication();
  expect(await next.call('updatesCheck')).toMatchObject({ status: 'available', autoInstall: false });
  expect(await next.call('updatesSetAutoInstall', true)).toMatchObject({ status: 'downloading' });
  await next.reached('ready');
});

describe('refuses', () => {
  // Returns a function, so that the change is made when the test calls it. It rewrites the
  // published text in place and leaves the signature as it was, unless the change removes it.
  const inDescription = (change: (text: string) => string) => () => {
    const path = '/updates/latest/latest-linux.yml';
    feed.files.set(path, change(feed.files.get(path) ?? ''));
  };
  const inFile = (content: string) => () => feed.files.set('/updates/latest/Orvane-2.0.0.AppImage', content);

  // The second column is the phase in which the refusal must show. 'bad' is as long as the
  // published 'new', so its length gives nothing away and only the content differs, while the next
  // row differs in length as well.
  it.each<[string, 'check' | 'download', () => unknown]>([
    ['a description that was changed', 'check', inDescription((text) => text.replace('2.0.0', '3.0.0'))],
    ['a description without a signature', 'check', inDescription((text) => text.replace(/signature.*/, ''))],
    ['a feed without releases', 'check', () => feed.files.clear()],
    ['a file with another content', 'download', inFile('bad')],
    ['a longer file', 'download', inFile('new and longer')],
    ['a missing file', 'download', () => feed.files.delete('/updates/latest/Orvane-2.0.0.AppImage')],
  ])('%s, and leaves everything as it was', async (_, errorDuring, spoil) => {
    feed.publish('2.0.0', 'new');
    // Comes after publishing, since there would be nothing to spoil before, and ahead of the first
    // check.
    spoil();
    const { updates, call, reached, state, restart } = startApplication();
    await call('updatesCheck');
    await reached('error');
    expect(state()).toMatchObject({ errorDuring, percent: null, lastCheckedAt: expect.any(Number) });
    expect((await restart()).result).toBe('not-ready');
    // Ending the application must not install a refused release either, and the folder listing
    // shows that no partial file is left beside the program.
    await updates.stop();
    expect([installed(), readdirSync(join(folder, 'applications'))]).toEqual([
      madeAppImage('1.2.3'),
      ['Orvane.AppImage'],
    ]);

    feed.publish('2.0.0', 'new');
    // With the feed restored, the phase that failed is the one to repeat: a check after a failed
    // check, a download after a failed download. This shows that a refusal does not block later
    // attempts.
    await call(errorDuring === 'check' ? 'updatesCheck' : 'updatesDownload');
    await reached('ready');
  });
});

// The same version, an older one and one that is no version at all are treated alike.
it.each(['1.2.3', '1.2.2', 'x'])('needs no release %s', async (version) => {
  feed.publish(version, 'old');
  const { call } = startApplication();
  expect(await call('updatesCheck')).toMatchObject({ status: 'up-to-date', version: null });
});

it('goes on running when a release cannot take its place', async () => {
  feed.publish('2.0.0', 'new');
  const { call, reached, restart } = startApplication();
  await call('updatesCheck');
  await reached('ready');
  // Without the file to replace, the installation fails. The state leaves 'ready' but keeps the
  // version, nothing is relaunched, and the staged file is gone too.
  rmSync(appImage);
  expect(await restart()).toMatchObject({
    result: 'not-ready',
    state: { status: 'error', errorDuring: 'download', version: '2.0.0' },
  });
  expect([relaunch.mock.calls, readdirSync(join(folder, 'applications'))]).toEqual([[], []]);
});

it('lets a dictation end before it restarts', async () => {
  feed.publish('2.0.0', 'new');
  const { call, reached, restart, state } = startApplication();
  await call('updatesCheck');
  await reached('ready');
  // Faked only now, because the download before it depends on real time and a real server.
  vi.useFakeTimers();
  isBusy = true;
  expect(await restart()).toMatchObject({ result: 'deferred', state: { restartPending: true } });
  expect((await restart()).result).toBe('pending');
  // The gate asks every 5 seconds, so it finds the dictation still running four times. One more
  // interval after it has ended lets the restart through.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(relaunch).not.toHaveBeenCalled();
  isBusy = false;
  await vi.advanceTimersByTimeAsync(5000);
  // The poll only begins the installation, which goes on with real file work, so the relaunch is
  // awaited on the real clock.
  vi.useRealTimers();
  await vi.waitUntil(() => relaunch.mock.calls.length > 0);
  expect([installed(), state().restartPending, relaunch.mock.calls.length]).toEqual(['new', false, 1]);
});

it('looks for releases half a minute after the start and then every six hours', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearTimeout', 'clearInterval'] });
  const { updates, shown } = startApplication();
  const checks = () => shown().filter((status) => status === 'checking').length;
  updates.start();
  // A second start must not add a second pair of timers, or the counts below would double.
  updates.start();
  vi.advanceTimersByTime(29_999);
  expect(checks()).toBe(0);
  vi.advanceTimersByTime(1);
  expect(checks()).toBe(1);
  // Nothing was published, so the check ends in an error. It has to end before the next one is
  // due, because no check begins while another is running.
  await vi.waitUntil(() => shown().at(-1) === 'error');
  // Half a minute has already passed, and the interval counts from the start, not from the first
  // check.
  vi.advanceTimersByTime(6 * 3_600_000 - 30_000);
  expect(checks()).toBe(2);
  await updates.stop();
  // A whole day without another check shows that `stop` has cleared the interval.
  vi.advanceTimersByTime(24 * 3_600_000);
  expect(checks()).toBe(2);
});

it.each([
  ['names no feed', 'no-feed', 'ORVANE_UPDATE_URL', ''],
  ['was started from a terminal that is an AppImage', 'package-manager', 'APPDIR', '/elsewhere'],
])('asks nobody when the application %s', async (_, unsupportedReason, name, value) => {
  vi.stubEnv(name, value);
  const { updates, call } = startApplication();
  const unsupported = { status: 'unsupported', unsupportedReason, currentVersion: '1.2.3' };
  updates.start();
  expect(await call('updatesCheck')).toMatchObject(unsupported);
  // The choice can be changed even here, where the status stays 'unsupported'.
  expect(await call('updatesSetAutoInstall', false)).toMatchObject({ ...unsupported, autoInstall: false });
  expect(feed.requests).toEqual([]);
});

it('gives way to the version that a package manager has installed, once nobody speaks or waits', async () => {
  const running = join(folder, 'running');
  // Switches versions as a package manager may: a new link is made aside and renamed over
  // `current`, so `current` does not go missing in between.
  const install = (name: string) => {
    mkdirSync(join(running, name), { recursive: true });
    symlinkSync(name, join(running, 'new'));
    renameSync(join(running, 'new'), join(running, 'current'));
  };
  install('one');
  const { updates } = startApplication(join(running, 'one'));
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  updates.start();
  install('one');
  isBusy = true;
  install('two');
  const pass = (seconds: number) => vi.advanceTimersByTime(seconds * 1000);
  // `setTimeout` is left real, so the delay of the first check is not counted. The test goes on
  // once more than one interval is running.
  await vi.waitUntil(() => vi.getTimerCount() > 1);
  pass(30);
  [isBusy, isAwaited] = [false, true];
  pass(30);
  isAwaited = false;
  // Neither the 30 seconds of dictation nor the 30 of a waiting window count as quiet. Nine free
  // seconds are still too few, and after 19 the relaunch has happened, once.
  pass(9);
  expect(relaunchAsItStands).not.toHaveBeenCalled();
  pass(10);
  expect(relaunchAsItStands).toHaveBeenCalledOnce();
  await updates.stop();
});
