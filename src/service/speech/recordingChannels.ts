/*
 * Gives the windows two services around a recording: keeping and releasing its pieces, and joining
 * recovered audio segments into one. The first two calls go straight to the recording safe. A
 * merge first checks the list that the window sent, then has ffmpegUtils join it, and answers a
 * failure instead of rejecting.
 */
import { recordingSafeMembers } from '../../shared/bridge/dictation.ts';
import { dictationAudioMembers } from '../../shared/bridge/history.ts';
import type { Logger } from '../../shared/logger.ts';
import type { Hub } from '../core/hub/hub.ts';
import { toIpcFailure } from '../core/hub/ipcFailure.ts';
import type { RecordingSafe } from '../storage/history/recordingSafe.ts';
import { type AudioSegment, mergeAudioSegments } from './audio/ffmpegUtils.ts';

/** Each opens a file and a decoder of its own. */
const MOST_SEGMENTS = 100;

const isSegment = (value: unknown): value is AudioSegment => {
  // Object() turns null and undefined into an empty object, so such an entry fails the checks
  // below instead of breaking the destructuring.
  const { buffer, mimeType } = Object(value) as Record<string, unknown>;
  return buffer instanceof Uint8Array && typeof mimeType === 'string';
};

function readSegments(segments: unknown): AudioSegment[] {
  // Two to 100 segments pass. An empty list, a single segment and 101 are refused before any file
  // is opened.
  if (!Array.isArray(segments) || segments.length < 2 || segments.length > MOST_SEGMENTS) {
    throw new Error('Invalid audio segment count');
  }
  if (!segments.every(isSegment)) throw new Error('Invalid audio segment');
  return segments;
}

/** What the pill needs of the service between the first sound of a recording and its text. */
export function registerRecordingChannels(hub: Hub, safe: RecordingSafe, logger: Logger): void {
  hub.handle(recordingSafeMembers, {
    keepRecording: (_window, startedAt, segment, piece) => safe.keepRecording(startedAt, segment, piece),
    releaseRecording: (_window, startedAt) => safe.releaseRecording(startedAt),
  });
  hub.handle<Pick<typeof dictationAudioMembers, 'mergeAudioSegments'>>(dictationAudioMembers, {
    mergeAudioSegments: async (_window, segments) => {
      try {
        // The check runs inside the try, so a malformed list is logged and answered like a failed
        // merge.
        const buffer = await mergeAudioSegments(readSegments(segments));
        return { success: true, buffer, mimeType: 'audio/webm' };
      } catch (error) {
        logger.error('Failed to merge recovered audio segments', error);
        return toIpcFailure(error);
      }
    },
  });
}
