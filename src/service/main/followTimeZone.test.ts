import { mkdtempSync, renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { followTimeZone } from './followTimeZone.ts';

const zone = () => new Intl.DateTimeFormat().resolvedOptions().timeZone;

test('a journey changes the time zone of the service, unless it was started with one of its own', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-zone-'));
  const file = join(folder, 'localtime');
  let places = 0;
  const travel = () => {
    const place = join(folder, String(++places));
    writeFileSync(place, 'rules');
    utimesSync(place, 0, 0); // all of them come with one package
    symlinkSync(place, join(folder, 'next'));
    renameSync(join(folder, 'next'), file);
  };
  travel();
  vi.stubEnv('TZ', undefined);
  const here = zone();
  const [onChange, onOther] = [vi.fn(), vi.fn()];
  const following = followTimeZone(onChange, file);
  // As if it had started there
  vi.stubEnv('TZ', 'Asia/Tokyo');
  const other = followTimeZone(onOther, file);
  onTestFinished(() => {
    following.stop();
    other.stop();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  expect(zone()).toBe('Asia/Tokyo');
  const isNoticed = () => {
    travel(); // again, where the first was over before the file was looked at
    return onChange.mock.calls.length > 0;
  };
  await vi.waitUntil(isNoticed, { interval: 2000 });
  expect([zone(), onOther.mock.calls]).toEqual([here, []]);
});
