/*
 * Puts together the parts a dictation needs around local recognition: cloud speech, the live
 * preview, the keeping of recordings, voice drafts and the watch over the sound server. The scope
 * owns the cloud, the preview and the watch, so their end is tied to it. Channels are wired up at
 * once, while the watch begins only with the returned `start`.
 */
import type { Scope } from '../../shared/async/scope.ts';
import type { Platform } from '../../shared/platform.ts';
import type { Shell } from '../../shell/index.ts';
import type { createStorage } from '../storage/createStorage.ts';
import type { DatabaseManager } from '../storage/databaseManager.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { type CloudSpeechNeeds, createCloudSpeech } from './cloud/createCloudSpeech.ts';
import type { createSpeech } from './createSpeech.ts';
import { keepRecordingsSafe } from './keepRecordingsSafe.ts';
import { SoundServerWatch } from './microphone/soundServerWatch.ts';
import { createDictationPreview } from './preview/dictationPreview.ts';
import { registerVoiceDraftChannels } from './voiceDrafts.ts';

/**
 * `previews` is left out because it comes from `windows`, so cloud speech and the live preview
 * work on the same one.
 */
export interface DictationNeeds extends Omit<CloudSpeechNeeds, 'previews'> {
  platform: Platform;
  userData: string;
  shell: Pick<Shell, 'sound'>;
  database: Pick<DatabaseManager, 'history'>;
  windows: Pick<WindowManager, 'pill' | 'previews'>;
  speech: ReturnType<typeof createSpeech>;
  storage: Pick<ReturnType<typeof createStorage>, 'archive'>;
}

/** What a dictation needs beside the local engines: the providers, the live text and a safe copy. */
export function createDictation({ speech, storage, windows, ...needs }: DictationNeeds, scope: Scope) {
  const { hub, logger } = needs;
  const { pill, previews } = windows;
  const cloud = scope.own(createCloudSpeech({ ...needs, previews }));
  // The preview and the logger stand after the spread, so they win over members of the same name
  // in `speech`.
  scope.own(createDictationPreview(hub, { ...speech, previews, logger }));
  keepRecordingsSafe({ ...needs, history: needs.database.history, archive: storage.archive, pill });
  registerVoiceDraftChannels(hub);
  const soundServer = scope.own(new SoundServerWatch({ ...needs, pages: needs.shell.sound }));
  return { cloud, start: () => soundServer.start() };
}
