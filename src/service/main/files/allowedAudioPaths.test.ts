import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { AllowedAudioPaths } from './allowedAudioPaths.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'orvane-paths-'));
  for (const folder of ['own', 'own-not']) mkdirSync(join(root, folder));
  for (const file of ['own/a.wav', 'own-not/b.wav', 'c.wav']) writeFileSync(join(root, file), '');
  symlinkSync(join(root, 'c.wav'), join(root, 'own', 'link.wav'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

it('reads below its own folders, and elsewhere only what was approved', async () => {
  const paths = new AllowedAudioPaths([join(root, 'own')]);
  const ask = (file: string) => paths.resolveAllowedAudioPath(join(root, file));
  const inside = join(root, 'own', 'a.wav');
  expect([await ask('own/a.wav'), await ask('own-not/b.wav'), await ask('own/link.wav')]).toEqual([
    inside,
    null,
    null,
  ]);

  paths.approveAudioPath(join(root, 'own', 'link.wav'));
  paths.approveAudioPath(join(root, 'missing.wav'));
  expect(await ask('c.wav')).toBe(join(root, 'c.wav'));
  await expect(ask('missing.wav')).rejects.toThrow('ENOENT');
});
