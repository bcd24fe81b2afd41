/*
 * Checks the rules of updating piece by piece, with no feed to answer: how the environment becomes
 * a feed address, when an installation may update itself, how events change the recorded state,
 * how a stored choice is read and when a staged update leads to a restart. The configuration
 * resolved from `env` feeds the installation, its support and then the idle state, and the event
 * tests fold their events over that one idle record. The last two tests use a real preferences
 * store over a temporary folder that is removed when the test finishes.
 */
import { generateKeyPairSync } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { UpdateState } from '../../shared/bridge/applicationRecords.ts';
import { silentLogger as logger } from '../../shared/logger.ts';
import { resolveUpdateConfig } from './updateConfig.ts';
import { UpdateManager } from './updateManager.ts';
import { UpdatePrefsStore } from './updatePrefsStore.ts';
import {
  type Installation,
  initialUpdateState,
  reduceUpdateState,
  shouldDownload,
  type UpdateEvent,
  updaterSupport,
} from './updateState.ts';

const { publicKey } = generateKeyPairSync('ed25519');
const key = publicKey.export({ format: 'der', type: 'spki' }).toString('base64');
const root = 'https://host.example.org/updates';
const env = { ORVANE_UPDATE_URL: root, ORVANE_UPDATE_PUBLIC_KEY: key };

// Trailing slashes collapse to one, and port 80 disappears because it is the default of http.
// Plain http is accepted for the loopback address but not for a named host. A channel may have 32
// characters (`a-1` and 29 more) but not 33, and neither a leading hyphen nor a capital is
// accepted.
it.each([
  [{}, `${root}/latest/`],
  [{ ORVANE_UPDATE_URL: `${root}//` }, `${root}/latest/`],
  [{ ORVANE_UPDATE_URL: 'http://[::1]:80' }, 'http://[::1]/latest/'],
  [{ ORVANE_UPDATE_URL: 'http://host.example.org' }, undefined],
  [{ ORVANE_UPDATE_URL: `${root}?a` }, undefined],
  [{ ORVANE_UPDATE_CHANNEL: ' ' }, `${root}/latest/`],
  [{ ORVANE_UPDATE_CHANNEL: `a-1${'b'.repeat(29)}` }, `${root}/a-1${'b'.repeat(29)}/`],
  [{ ORVANE_UPDATE_CHANNEL: 'b'.repeat(33) }, undefined],
  [{ ORVANE_UPDATE_CHANNEL: '-beta' }, undefined],
  [{ ORVANE_UPDATE_CHANNEL: 'Beta' }, undefined],
  [{ ORVANE_UPDATE_PUBLIC_KEY: 'bm8ga2V5' }, undefined],
  [{ ORVANE_UPDATE_PUBLIC_KEY: '' }, undefined],
])('with %j releases come from %s', (changes, feedUrl) => {
  // The optional access turns a refused configuration into undefined, which is what the refused
  // rows expect.
  expect(resolveUpdateConfig({ ...env, ...changes })?.feedUrl).toBe(feedUrl);
});

it('takes from the build what the environment leaves empty', () => {
  // The second argument holds the build's values. The address and the key come from there, while
  // the channel comes from the environment, so one result can mix both sources.
  const config = resolveUpdateConfig({ ORVANE_UPDATE_URL: '', ORVANE_UPDATE_CHANNEL: 'beta' }, env);
  expect(config?.feedUrl).toBe(`${root}/beta/`);
});

const config = resolveUpdateConfig(env);
const installation: Installation = { isPackaged: true, platform: 'linux', appImage: '/a', config };
// Two rows break two conditions at once and so fix the order of the checks: an unpackaged program
// without an AppImage is 'development', and a missing AppImage outranks a missing feed.
it.each<[Partial<Installation>, UpdateState['unsupportedReason']]>([
  [{}, null],
  [{ isPackaged: false, appImage: null }, 'development'],
  [{ appImage: null, config: null }, 'package-manager'],
  [{ config: null }, 'no-feed'],
  [{ platform: 'darwin', appImage: null }, null],
])('an installation with %j is left alone because of: %s', (changes, reason) => {
  expect(updaterSupport({ ...installation, ...changes })).toEqual({ supported: reason === null, reason });
});

const support = updaterSupport(installation);
const idle = initialUpdateState({ currentVersion: '1.0.0', autoInstall: true, support });
/**
 * `reduce` also passes an index and the array, which the reducer ignores because it takes two
 * parameters.
 */
const after = (...events: UpdateEvent[]) => events.reduce(reduceUpdateState, idle);
const found: UpdateEvent = { type: 'update-available', version: '2.0.0' };

it('keeps a downloaded update, whatever comes late', () => {
  const ready = after(found, { type: 'update-downloaded' });
  const late: UpdateEvent[] = [
    { type: 'check-started' },
    { ...found, version: '3.0.0' },
    { type: 'update-not-available', at: 1 },
    { type: 'download-started' },
    { type: 'download-progress', percent: 1 },
    { type: 'error', at: 1 },
  ];
  // Compared by identity, so a copy with equal fields would fail too.
  expect(late.map((event) => reduceUpdateState(ready, event) === ready)).toEqual(late.map(() => true));
});

// The percentage is clamped first and then rounded down, so 99.9 stays at 99 and 100 is not shown
// early.
it.each([
  [99.9, 99],
  [-5, 0],
  [103.7, 100],
])('shows a progress of %d as %d percent', (percent, shown) => {
  expect(after(found, { type: 'download-progress', percent }).percent).toBe(shown);
});

it('fetches again what failed to come, but not after a failed check', () => {
  const failed: UpdateEvent = { type: 'error', at: 1 };
  // With automatic installation on, `found` already moves the state to 'downloading', so the error
  // counts as a failed download and may be retried without the user.
  expect(shouldDownload(after(found, failed), false)).toBe(true);
  const announced = after({ type: 'auto-install-changed', autoInstall: false }, found);
  expect([true, false].map((userRequested) => shouldDownload(announced, userRequested))).toEqual([
    true,
    false,
  ]);
  // Here the state was only 'available' when the error came, so it counts as a failed check. Even
  // a request from the user then starts no download.
  expect(shouldDownload(reduceUpdateState(announced, failed), true)).toBe(false);
});

// Only a literal `false` turns installation off. Empty text fails to parse and `null` has no
// property to read, so both fall back to true, and 0 is simply not `false`.
it.each([
  ['', true],
  ['null', true],
  ['{"version":1}', true],
  ['{"autoInstall":0}', true],
  ['{"autoInstall":false}', false],
])('reads the choice %j as %s', (content, autoInstall) => {
  const userData = mkdtempSync(join(tmpdir(), 'orvane-updates-'));
  onTestFinished(() => rmSync(userData, { recursive: true }));
  writeFileSync(join(userData, 'updates.json'), content);
  expect(new UpdatePrefsStore({ userData, logger }).autoInstall).toBe(autoInstall);
});

it.each([true, false])('leaves a restart to the system that holds an update (%s)', async (isStaged) => {
  const relaunch = vi.fn();
  const userData = mkdtempSync(join(tmpdir(), 'orvane-updates-'));
  onTestFinished(() => rmSync(userData, { recursive: true }));
  const updates = new UpdateManager({
    version: '1.0.0',
    support,
    client: {
      check: async () => null,
      download: async () => undefined,
      install: async () => true,
      hasStagedUpdate: () => isStaged,
    },
    prefs: new UpdatePrefsStore({ userData, logger }),
    isBusy: () => false,
    relaunch,
    pushState: () => undefined,
    logger,
  });
  expect(updates.installStagedUpdate()).toBe(isStaged);
  // The answer comes at once but the relaunch may follow later, hence the wait. `Number` turns the
  // flag into the expected count, 1 or 0.
  await vi.waitFor(() => expect(relaunch).toHaveBeenCalledTimes(Number(isStaged)));
});
