import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { findBrowser } from './findBrowser.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'browsers-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

function install(place: string, text: string): void {
  const file = join(folder, place);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, `#!/bin/sh\n${text}\n`);
  chmodSync(file, 0o755);
}
const version = (number: string) => `echo "Chromium ${number}.0.7000.1 built on Debian"`;

it.each<[string, Record<string, string>, string]>([
  [
    'the one that came along',
    { 'app/chromium/chromium': '', 'usr/lib/chromium': '' },
    'app/chromium/chromium',
  ],
  ['one of the system’s', { 'usr/lib/chromium': '' }, 'usr/lib/chromium'],
  [
    'of several the first that is new enough',
    {
      'usr/lib/chromium': version('139'),
      'opt/chrome': version('140'),
    },
    'opt/chrome',
  ],
  ['one in the path', { 'bin/google-chrome': 'exec /elsewhere/chrome "$@"' }, 'bin/google-chrome'],
])('finds %s', (_what, installed, found) => {
  for (const [place, text] of Object.entries(installed)) install(place, text);
  const places = ['usr/lib/chromium', 'opt/chrome'].map((place) => join(folder, place));
  const execPath = join(folder, 'app/orvane-app');
  expect(findBrowser({ execPath, path: `/nowhere:${folder}/bin`, places })).toBe(join(folder, found));
});

it('finds neither what is too old nor a snap', () => {
  const old = ['first', 'second'].map((name) => join(folder, name));
  for (const name of ['first', 'second']) install(name, version('99'));
  install('bin/chromium-browser', 'exec /snap/bin/chromium "$@"');
  install('usr/bin/snap', '');
  symlinkSync('../usr/bin/snap', join(folder, 'bin/chromium'));
  for (const places of [old, []])
    expect(() => findBrowser({ execPath: folder, path: join(folder, 'bin'), places })).toThrow('newer');
});
