import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, it } from 'vitest';
import { fakeHub } from '../core/hub/testing/fakeHub.ts';
import { registerVoiceDraftChannels } from './voiceDrafts.ts';

it('keeps a voice draft until its window deletes it', async () => {
  const { hub, call } = fakeHub();
  registerVoiceDraftChannels(hub);
  const { path } = (await call('saveTempAudio', new Uint8Array([1, 2]))) as { path: string };
  expect([...readFileSync(path)]).toEqual([1, 2]);
  expect([await call('deleteTempAudio', path), existsSync(path)]).toEqual([{ success: true }, false]);
  expect(await call('deleteTempAudio', path)).toEqual({ success: true });
});

it('deletes no other file', async () => {
  const { hub, call } = fakeHub();
  registerVoiceDraftChannels(hub);
  const folder = mkdtempSync(join(tmpdir(), 'orvane-drafts-test-'));
  const other = join(folder, 'other.webm');
  writeFileSync(other, '');
  const disguised = `${tmpdir()}/orvane-voice-draft-1/../${basename(folder)}/other.webm`;
  for (const path of [other, disguised]) {
    expect(await call('deleteTempAudio', path)).toEqual({ success: false, error: 'Invalid temp path' });
  }
  expect(existsSync(other)).toBe(true);
  rmSync(folder, { recursive: true });
});
