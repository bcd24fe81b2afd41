/*
 * Connects the pill window's page events to the store of recordings. One RecordingSafe is built
 * here and shared: the recording channels on the hub work on it, and both page events ask it to
 * recover.
 */
import type { Logger } from '../../shared/logger.ts';
import type { Hub } from '../core/hub/hub.ts';
import type { DictationArchive } from '../storage/history/dictationArchive.ts';
import type { DictationHistory } from '../storage/history/dictationHistory.ts';
import { RecordingSafe } from '../storage/history/recordingSafe.ts';
import type { PillWindow } from '../windows/pill/pillWindow.ts';
import { mergeAudioSegments } from './audio/ffmpegUtils.ts';
import { registerRecordingChannels } from './recordingChannels.ts';

interface RecordingSafeNeeds {
  userData: string;
  history: DictationHistory;
  archive: DictationArchive;
  pill: Pick<PillWindow, 'on'>;
  hub: Hub;
  logger: Logger;
}

/** What a page of the pill left unfinished comes back when that page has gone, or the next one begins. */
export function keepRecordingsSafe({ pill, hub, ...needs }: RecordingSafeNeeds): void {
  const safe = new RecordingSafe({
    ...needs,
    joinSegments: (segments) =>
      mergeAudioSegments(segments.map((buffer) => ({ buffer, mimeType: 'audio/webm' }))),
  });
  registerRecordingChannels(hub, safe, needs.logger);
  // A page that goes and is followed by another triggers recover twice, once for each event.
  // Neither call is awaited, so the second may begin before the first has ended.
  pill.on('page-gone', () => void safe.recover());
  pill.on('document-start', () => void safe.recover());
}
