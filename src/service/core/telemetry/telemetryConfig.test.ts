/*
 * Checks how settings become a telemetry configuration: which relay addresses are accepted, which
 * forms of address and key count, and that neither is of use without a relay. The settings are
 * passed in as records, so the real environment plays no part. The last test also reads bundled
 * files from a temporary folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, test } from 'vitest';
import { readBundledEnv } from '../environment/bundledEnv.ts';
import { normalizeTelemetryHost, resolveTelemetryConfig } from './telemetryConfig.ts';

/**
 * Has the parts that are optional, a port and folders before the number, and a key of 16 digits,
 * the fewest allowed.
 */
const dsn = 'https://0123456789abcdef@crash.example.org:8443/a/b-c/42';
/**
 * Sixteen characters after the prefix, the fewest allowed, so cutting off one makes it invalid
 * below.
 */
const key = `phc_${'a1'.repeat(8)}`;
const relay = { ORVANE_TELEMETRY_HOST: 'https://r.example.org' };
/**
 * The spaces around the key check that values are trimmed.
 */
const both = { ORVANE_CRASH_REPORT_DSN: dsn, ORVANE_ANALYTICS_KEY: ` ${key} ` };

// Plain http passes for this machine itself but not for another host. A login, a query or a
// fragment rules an address out, and slashes at the end are cut.
test.each([
  [undefined, null],
  [' ', null],
  ['https://relay.example.org/t//', 'https://relay.example.org/t'],
  ['http://localhost:9000/', 'http://localhost:9000'],
  ['http://127.0.0.1:9000', 'http://127.0.0.1:9000'],
  ['http://[::1]:9000', 'http://[::1]:9000'],
  ['http://relay.example.org', null],
  ['https://me:pw@relay.example.org', null],
  ['https://relay.example.org/?a=1', null],
  ['https://relay.example.org/#a', null],
  ['ftp://localhost', null],
  ['relay', null],
])('the relay %s is used as %s', (given, used) => {
  expect(normalizeTelemetryHost(given)).toBe(used);
});

it('offers each kind of report that has its address, and sends both through the relay', () => {
  expect(
    resolveTelemetryConfig({ env: { ...both, ORVANE_TELEMETRY_HOST: 'https://r.example.org/' } }),
  ).toEqual({
    host: 'https://r.example.org',
    crashReportDsn: dsn,
    crashReportTunnel: 'https://r.example.org/s',
    analyticsKey: key,
    analyticsHost: 'https://r.example.org/p',
    crashReportsAvailable: true,
    usageStatisticsAvailable: true,
  });
});

// The first case has a relay but nothing to send to it, and the next two spoil the relay. The rest
// break the form: capital letters, 12 digits instead of 16, something after the number, 15
// characters instead of 16, or a hyphen.
test.each([
  [{}],
  [{ ...both, ORVANE_TELEMETRY_HOST: '' }],
  [{ ...both, ORVANE_TELEMETRY_HOST: 'http://r.example.org' }],
  [{ ORVANE_CRASH_REPORT_DSN: dsn.replace('abcdef', 'ABCDEF') }],
  [{ ORVANE_CRASH_REPORT_DSN: dsn.replace('0123', '') }],
  [{ ORVANE_CRASH_REPORT_DSN: `${dsn}/x` }],
  [{ ORVANE_ANALYTICS_KEY: key.slice(0, -1) }],
  [{ ORVANE_ANALYTICS_KEY: `${key}-a` }],
])('offers nothing with %j', (env) => {
  // The case is spread last, so that it can override the working relay.
  const { crashReportsAvailable, usageStatisticsAvailable } = resolveTelemetryConfig({
    env: { ...relay, ...env },
  });
  expect([crashReportsAvailable, usageStatisticsAvailable]).toEqual([false, false]);
});

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-telemetry-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

it('takes what the environment leaves empty from the first file that came with the build', () => {
  const [missing, unreadable, first, second] = ['missing', 'unreadable', 'first', 'second'].map((name) =>
    join(folder, name),
  ) as [string, string, string, string];
  // A directory where a file is expected makes reading fail in another way than a missing file
  // does.
  mkdirSync(unreadable);
  writeFileSync(first, `ORVANE_ANALYTICS_KEY=${key}\n`);
  writeFileSync(second, `ORVANE_CRASH_REPORT_DSN=${dsn}\n`);
  const bundledEnv = readBundledEnv([missing, unreadable, first, second]);
  const config = resolveTelemetryConfig({ env: { ...relay, ORVANE_ANALYTICS_KEY: '' }, bundledEnv });
  // The empty key is filled from the first readable file. The second file is not merged in, so its
  // address stays unused.
  expect([config.analyticsKey, config.crashReportDsn]).toEqual([key, null]);
});
