import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { refusal, StandInCloud } from '../../../tests/servers/cloud/standInCloud.ts';
import { deferred } from '../../shared/async/deferred.ts';
import { silentLogger as logger } from '../../shared/logger.ts';
import { fakeHub } from '../core/hub/testing/fakeHub.ts';
import { MemoryKeychain, memorySecrets } from '../core/secrets/testing/memorySecrets.ts';
import { resolveCloudConfig } from './cloudConfig.ts';
import { askCloud } from './cloudRequest.ts';
import { createAccount } from './createAccount.ts';

const CLOUD = 'https://cloud.invalid';

function testBed({ hasKeychain = true } = {}) {
  const cloud = Object.assign(new StandInCloud(), { signsIn: 'ada@example.org' });
  const userData = mkdtempSync(join(tmpdir(), 'orvane-account-'));
  onTestFinished(() => rmSync(userData, { recursive: true }));
  const keychain = new MemoryKeychain(hasKeychain);
  const opened: string[] = [];
  async function openExternalUrl(url: string) {
    opened.push(url);
    const back = (await cloud.fetch(url)).headers.get('location');
    if (back) await fetch(back);
  }
  async function start(url = CLOUD) {
    const { hub, call } = fakeHub();
    const secrets = memorySecrets(keychain);
    const config = { apiBaseUrl: url, authBaseUrl: url };
    const account = createAccount({
      userData,
      hub,
      config,
      secrets,
      logger,
      openExternalUrl,
      translate: String,
      fetch: cloud.fetch,
      version: '1',
      platform: 'linux',
    });
    onTestFinished(() => account.stop());
    await account.init();
    return { account, call };
  }
  return { cloud, keychain, userData, opened, start, files: () => readdirSync(userData).sort() };
}

// Outer spaces and a closing slash fall away. An http address gives null, even with an https one
// for the build beside it.
it.each([
  [{}, null],
  [{ ORVANE_API_URL: ' https://a.example/v/ ' }, 'https://a.example/v'],
  [{ ORVANE_API_URL: 'http://a.example', ORVANE_BUILD_API_URL: CLOUD }, null],
])('takes from %j the address %s', (env, address) => {
  expect(resolveCloudConfig(env, {}).apiBaseUrl).toBe(address);
});

it('gives a request a time limit, and every failure a code', async () => {
  // Settles only when the signal aborts, so without a time limit the test would hang.
  const hangs: typeof fetch = (_url, options) =>
    new Promise((_, reject) => options?.signal?.addEventListener('abort', reject));
  const codeOf = (send: typeof fetch) =>
    askCloud({ method: 'GET', url: CLOUD, timeoutMs: 5 }, send).catch(({ code }) => code);
  // The last body is valid JSON with status 200, so what fails is its size: 200,000 times 3
  // characters and 4 more make 600,004.
  const sends = [
    hangs,
    () => Promise.reject(new Error('down')),
    async () => new Response('<html>', { status: 502 }),
    // Compressed it is small, and parsed it would fill the memory
    async () => new Response(`[${'{},'.repeat(200_000)}{}]`),
  ];
  expect(await Promise.all(sends.map(codeOf))).toEqual([
    'timeout',
    'network',
    'http_502',
    'answer_too_large',
  ]);
});

it('follows the cloud to no other address', async () => {
  // A 307 asks for the same method and body at the new address, so a fetch that followed it would
  // send the text there.
  const server = createServer((_request, response) => response.writeHead(307, { Location: '/other' }).end());
  onTestFinished(() => void server.close());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  await expect(askCloud({ method: 'POST', url, body: 'text' }, fetch)).rejects.toMatchObject({
    code: 'network',
  });
});

it('signs in through the browser, and keeps the token sealed and for its own cloud alone', async () => {
  const { cloud, userData, start } = testBed();
  expect(await (await start()).call('accountSignIn')).toMatchObject({
    success: true,
    state: { user: { name: 'Ada' } },
  });
  expect(readFileSync(join(userData, 'account.json'), 'utf8')).not.toContain([...cloud.devices.keys()][0]);
  // The run for the other cloud comes first. It must leave the file as it is, or the second run
  // couldn't be signed in.
  const later = [await start('https://other.invalid'), await start()];
  expect(later.map(({ account }) => account.getState().signedIn)).toEqual([false, true]);
});

it('stays signed in for one run where nothing can seal, and stores nothing after a failed exchange', async () => {
  const { cloud, start, files } = testBed({ hasKeychain: false });
  const { call } = await start();
  // This answer holds nothing but a token, which isn't enough for a sign-in.
  cloud.next(/token/, () => Response.json({ deviceToken: 'x' }));
  expect([await call('accountSignIn'), await call('accountSignIn'), files()]).toMatchObject([
    { code: 'bad_response' },
    { success: true },
    [],
  ]);
});

it('finds the stored sign-in again once a keychain that refused has opened', async () => {
  // Only performance is faked, so timers and requests run as usual while its clock jumps a minute
  // below.
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { keychain, opened, start, files } = testBed();
  await (await start()).call('accountSignIn');
  keychain.isOpen = false;
  const { account, call } = await start();
  expect([account.getState().signedIn, files()]).toEqual([false, ['account.json']]);
  keychain.isOpen = true;
  vi.advanceTimersByTime(60_000);
  expect(await call('accountSignIn')).toMatchObject({ success: true, state: { signedIn: true } });
  // The one page is from the first sign-in. The last call took up the stored account without a
  // browser.
  expect(opened).toHaveLength(1);
});

it("keeps a team's demand for consent through a 401, but not through a sign-out", async () => {
  const { cloud, start, files } = testBed();
  const { account, call } = await start();
  await call('accountSignIn');
  // A name of blanks alone is refused. The other loses its outer spaces and the tab within, and
  // becomes Acme.
  expect([await call('teamCreate', ' \t'), await call('teamCreate', ' Ac\tme ')]).toMatchObject([
    { code: 'invalid_name' },
    { team: { name: 'Acme', role: 'admin' } },
  ]);
  const [team = expect.unreachable()] = cloud.teams;
  // Ben is no admin, so Ada stays the only one and may not leave.
  team.members.set(cloud.user('ben@example.org'), 'member');
  team.org.policy.consent = 'required';
  expect(await call('teamLeave')).toMatchObject({ code: 'last_admin' });
  // What the team's page shows holds at once
  await call('teamGet');
  // The cloud now knows no device, so the next refresh meets a 401.
  cloud.devices.clear();
  expect(await account.refresh()).toMatchObject({
    signedIn: false,
    org: null,
    lastConsentOrg: { name: 'Acme' },
  });
  // After a 401 the account's file is removed without being waited for, hence the poll. A sign-out
  // waits for both files.
  await expect.poll(files).toEqual(['team-consent.json']);
  await call('accountSignOut');
  expect(files()).toEqual([]);
});

it('is not signed out by a late answer to an earlier token', async () => {
  const { cloud, start } = testBed();
  const { account, call } = await start();
  await call('accountSignIn');
  const { deviceToken, onUnauthorized } = account.proxyHooks();
  const earlierToken = (await deviceToken()) ?? '';
  const late = deferred<Response>();
  cloud.next(/team/, () => late.promise);
  const refreshing = account.refresh();
  await call('accountSignOut');
  await call('accountSignIn');
  // The 401 belongs to the first session, which the second sign-in has replaced. It arrives
  // through the refresh and through the proxy's hook, and neither may end the new session.
  late.resolve(refusal(401, 'unauthorized'));
  onUnauthorized(earlierToken);
  expect(await refreshing).toMatchObject({ signedIn: true, lastRefreshError: null });
});

it("opens only the cloud's own pages", async () => {
  const { cloud, opened, start } = testBed();
  const { call } = await start();
  await call('accountSignIn');
  // An address on another host must not be opened. The plain team page opens instead.
  cloud.next(/web-session/, () => Response.json({ url: 'https://elsewhere.invalid/team' }));
  for (const page of ['/team', '/account', '/account?x']) await call('accountOpenWeb', page);
  // The first page opened was the sign-in's, and is cut off. The path with a query of its own
  // opens nothing.
  expect(opened.slice(1)).toEqual([`${CLOUD}/team`, expect.stringContaining(`${CLOUD}/account?ticket=`)]);
});
