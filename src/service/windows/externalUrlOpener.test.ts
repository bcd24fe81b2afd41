import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { silentLogger } from '../../shared/logger.ts';
import type { Platform } from '../../shared/platform.ts';
import { createExternalUrlOpener } from './externalUrlOpener.ts';

let windowsFolder: string;
let opened: string[];

beforeEach(() => {
  windowsFolder = mkdtempSync(join(tmpdir(), 'orvane-explorer-'));
  opened = [];
});
afterEach(() => rmSync(windowsFolder, { recursive: true }));

const opener = (platform: Platform) =>
  createExternalUrlOpener({
    shell: { openExternal: async (url) => void opened.push(url) },
    platform,
    logger: silentLogger,
    windowsFolder,
  });

it('lets the Windows desktop open plain web addresses, and only those', async () => {
  const log = join(windowsFolder, 'opened');
  writeFileSync(join(windowsFolder, 'explorer.exe'), `#!/bin/sh\necho "$1" >> ${log}\n`, { mode: 0o755 });
  const open = opener('win32');
  await open('https://meet.example/röom');
  await expect.poll(() => readFileSync(log, 'utf8')).toBe('https://meet.example/r%C3%B6om\n');

  const others = [
    'https://a.example/?',
    'https://a.example/#x',
    'https://a.example/a=b,c',
    'mailto:a@b.example',
  ];
  for (const address of others) await open(address);
  expect(opened).toEqual(others);
});

it('opens an address itself when that desktop cannot be started, and on every other system', async () => {
  await opener('win32')('https://a.example/');
  await opener('linux')('https://b.example/');
  expect(opened).toEqual(['https://a.example/', 'https://b.example/']);
  await expect(opener('linux')('not an address')).rejects.toThrow('Invalid URL');
});
