import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { AudioPaths } from '../../core/hub/audioPaths.ts';
import { scratchFolder } from '../../meetings/testing/madeAudio.ts';
import { UnfinishedUploads } from './unfinishedUploads.ts';

it('has at the next start what the user had brought, and no file that he had not', async () => {
  const userData = scratchFolder();
  const makeFile = (name: string) => {
    const path = join(scratchFolder(), name);
    writeFileSync(path, 'x');
    return { name, path, sizeBytes: 1 };
  };
  const [talk, diary] = [makeFile('talk.mp3'), makeFile('diary.txt')];
  const start = () => {
    const audioPaths = new AudioPaths([]);
    return { audioPaths, uploads: new UnfinishedUploads({ userData, audioPaths, logger: silentLogger }) };
  };
  const before = start();
  expect(before.uploads.read()).toEqual([]);
  before.audioPaths.approveAudioPath(talk.path);
  await before.uploads.keep([talk, diary, 'https://example.org/talk']);

  const { uploads, audioPaths } = start();
  expect(uploads.read()).toEqual([talk, 'https://example.org/talk']);
  expect(audioPaths.resolveAllowedAudioPath(talk.path)).not.toBeNull();
  await uploads.whileHearing(talk.path, async () =>
    expect(uploads.read()).toEqual(['https://example.org/talk']),
  );
  expect(start().uploads.read()).toEqual(['https://example.org/talk']);
});
