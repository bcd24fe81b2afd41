import { recordingSafeMembers } from '../../../shared/bridge/dictation.ts';
import { dictationAudioMembers } from '../../../shared/bridge/history.ts';
import { mergeAudioSegments } from '../../speech/audio/convertAudio.ts';
import type { Hub } from '../hub.ts';
import { toIpcFailure } from '../ipcFailure.ts';
import type { RecordingSafe } from './recordingSafe.ts';

/** What the pill needs of the service between the end of a recording and its text. */
export function registerRecordingChannels(hub: Hub, safe: RecordingSafe): void {
  hub.handle(recordingSafeMembers, {
    keepRecording: (_window, startedAt, audio) => safe.keepRecording(startedAt, audio),
    releaseRecording: (_window, startedAt) => safe.releaseRecording(startedAt),
  });
  hub.handle<Pick<typeof dictationAudioMembers, 'mergeAudioSegments'>>(dictationAudioMembers, {
    mergeAudioSegments: async (_window, segments) => {
      try {
        return { success: true, buffer: await mergeAudioSegments(segments), mimeType: 'audio/webm' };
      } catch (error) {
        return toIpcFailure(error);
      }
    },
  });
}
