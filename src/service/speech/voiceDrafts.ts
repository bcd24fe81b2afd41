import { randomBytes } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { voiceDraftMembers } from '../../shared/bridge/audioFiles.ts';
import type { Hub } from '../core/hub/hub.ts';

const PREFIX = join(tmpdir(), 'orvane-voice-draft-');

/** A spoken message waits in a file of its own until the window that recorded it has had it transcribed. */
export function registerVoiceDraftChannels(hub: Hub): void {
  hub.handle(voiceDraftMembers, {
    saveTempAudio: async (_window, audio) => {
      const path = `${PREFIX}${Date.now()}-${randomBytes(4).toString('hex')}.webm`;
      // The folder is everybody's.
      await writeFile(path, audio, { mode: 0o600 });
      return { success: true, path };
    },
    deleteTempAudio: async (_window, tempPath) => {
      const path = resolve(String(tempPath));
      if (!path.startsWith(PREFIX) || resolve(path, '..') !== resolve(PREFIX, '..')) {
        return { success: false, error: 'Invalid temp path' };
      }
      await rm(path, { force: true }).catch(() => undefined);
      return { success: true };
    },
  });
}
