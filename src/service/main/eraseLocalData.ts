import { rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { PRODUCT_SLUG } from '../../shared/brand.ts';
import type { CleanupResult } from '../../shared/bridge/applicationRecords.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { UNFINISHED_UPLOADS_FILE } from '../io/upload/unfinishedUploads.ts';
import { ARCHIVE_FOLDER_NAME } from '../meetings/archive/openMeetingAudio.ts';
import { CAPTURE_FOLDER_NAME } from '../meetings/capture/captureFolder.ts';
import { getModelsDirForService } from '../speech/models/modelDirectories.ts';
import { UNSTORED_MESSAGES_FILE } from '../storage/chats/unstoredMessages.ts';
import { UNWRITTEN_TEXTS_FILE } from '../storage/notes/unwrittenTexts.ts';
import type { Store } from '../storage/store.ts';

interface Server {
  stopServer(): Promise<unknown>;
}

interface EraseNeeds {
  userData: string;
  parakeet: Server;
  whisper: Server;
  llm: { shutDown(): Promise<void>; models: { deleteAllModels(): Promise<void> } };
  onnx: { stop(): Promise<void> };
  meetings: { stop(): Promise<unknown> };
  speakers: { stop(): Promise<void> };
  io: { stop(): Promise<void> };
  calendar: { giveUpAccess(): Promise<void> };
  sync: { stop(): Promise<void> };
  database: Pick<Store, 'close' | 'deleteFiles'>;
  environment: { clearAllPersistedData(): Promise<unknown> };
  autoStart: { setAutoStartEnabled(enabled: boolean): Promise<void> };
  clearPageStorage(): Promise<void>;
  logger: Logger;
}

const RECORDINGS = ['audio', 'unfinished-recordings'];
const DEVICE_SETTINGS = [
  'workspace-policy.json',
  'managed-enterprise-config.json',
  'globe-preference-state.json',
  '.system-audio-permission',
  'account-scope-binding.json',
  'auth-token.bin',
];
const CACHES = ['embedding-models', 'qdrant-data', 'qdrant-data-dev', 'yt-dlp'];
const RUNTIMES = ['bin', 'llama-cpp'];

type Step = readonly [label: string, act: () => unknown];

async function remove(folder: string, names: readonly string[]): Promise<void> {
  for (const name of names) {
    await rm(join(folder, name), { recursive: true, force: true, maxRetries: 3 });
  }
}

const removeEach = (kind: string, folder: string, names: readonly string[]): Step[] =>
  names.map((name) => [`${name} ${kind}`, () => remove(folder, [name])]);

/** Whatever holds a file open lets go of it before the file is deleted. */
function stepsOf({ userData, database, environment, ...needs }: EraseNeeds): Step[] {
  return [
    // The account and its keys stay, so sync fills the new database again. It must not see the old one go.
    ['Sync stop', () => needs.sync.stop()],
    ['Uploads stop', () => needs.io.stop()],
    ['Meetings stop', () => needs.meetings.stop()],
    ['GCal revoke', () => needs.calendar.giveUpAccess()],
    ['Parakeet stop', () => needs.parakeet.stopServer()],
    ['Whisper stop', () => needs.whisper.stopServer()],
    ['Diarization stop', () => needs.speakers.stop()],
    ['Vector index stop', () => needs.llm.shutDown()],
    ['Embedding worker stop', () => needs.onnx.stop()],
    ['DB close', () => database.close()],
    ['Audio delete', () => remove(userData, RECORDINGS)],
    ['Meeting audio', () => remove(userData, [ARCHIVE_FOLDER_NAME, CAPTURE_FOLDER_NAME])],
    ['Whisper models', () => remove(getModelsDirForService('whisper'), [''])],
    ['Parakeet models', () => remove(getModelsDirForService('parakeet'), [''])],
    ['Diarization models', () => remove(getModelsDirForService('diarization'), [''])],
    ['Embedding models', () => remove(getModelsDirForService('embedding'), [''])],
    ['LLM models', () => needs.llm.models.deleteAllModels()],
    ...removeEach('cache', join(homedir(), '.cache', PRODUCT_SLUG), CACHES),
    ['DB file', () => database.deleteFiles()],
    ['Unwritten texts', () => remove(userData, [UNWRITTEN_TEXTS_FILE, UNSTORED_MESSAGES_FILE])],
    ['Waiting uploads', () => remove(userData, [UNFINISHED_UPLOADS_FILE])],
    ['Environment settings', () => environment.clearAllPersistedData()],
    ['Device setting files', () => remove(userData, DEVICE_SETTINGS)],
    ...removeEach('runtime', userData, RUNTIMES),
    ['Launch at login', () => needs.autoStart.setAutoStartEnabled(false)],
    ['Browser data', () => needs.clearPageStorage()],
  ];
}

/**
 * Deletes what the user has said, written, set and downloaded. A step that fails keeps no other from being taken.
 * The application has to start anew afterwards: its database is closed.
 */
export async function eraseLocalData(needs: EraseNeeds): Promise<CleanupResult> {
  const errors: string[] = [];
  for (const [label, act] of stepsOf(needs)) {
    try {
      await act();
    } catch (error) {
      errors.push(`${label}: ${messageOf(error)}`);
    }
  }
  if (errors.length > 0) needs.logger.warn('Cleanup completed with errors', errors, 'cleanup');
  return { success: errors.length === 0, message: 'Cleanup completed', errors };
}
