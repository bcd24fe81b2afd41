/*
 * Runs the sweep on a private folder filled with backdated folders and checks which names survive.
 */
import { mkdirSync, readdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { withPrivateFolder } from './safeTempDir.ts';
import { sweepStaleTempArtifacts } from './staleTempArtifacts.ts';

test('only our own leftovers of more than a day ago are swept', () =>
  withPrivateFolder('upload', async (folder) => {
    // Ages are in hours against the default limit of 24, so 23 stays and 25 goes, unless the
    // prefix is foreign.
    const hoursOld = {
      'orvane-url-a': 25,
      'orvane-url-b': 23,
      'orvane-meeting-reprocess-c': 25,
      'orvane-gpu-pack-d': 25,
      'orvane-upload-archive-e': 25,
      'orvane-reencode-f': 25,
      'somebody-else': 25,
    };
    for (const [name, hours] of Object.entries(hoursOld)) {
      mkdirSync(join(folder, name, 'inside'), { recursive: true });
      // Backdating comes last, since creating `inside` renews the folder's modification time.
      utimesSync(join(folder, name), 0, Date.now() / 1000 - hours * 3600);
    }
    await sweepStaleTempArtifacts(folder);
    expect(readdirSync(folder).sort()).toEqual(['orvane-url-b', 'somebody-else']);
  }));
