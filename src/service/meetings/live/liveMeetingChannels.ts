import { meetingTranscriptionMembers } from '../../../shared/bridge/meetings.ts';
import { isNumber } from '../../../shared/looseJson.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { isTrackKind } from '../capture/records.ts';
import { msOf } from './echoControl.ts';
import type { LiveMeetingNeeds } from './liveMeetingNeeds.ts';
import type { LiveMeetings } from './liveMeetings.ts';
import { recordMeetingCaptureEvent } from './loggedCapture.ts';
import { STALE_SESSION } from './meetingTranscriptionLifecycle.ts';

export function registerLiveMeetingChannels(
  hub: Hub,
  live: LiveMeetings,
  { watcher, log }: Pick<LiveMeetingNeeds, 'watcher' | 'log'>,
): void {
  hub.handle(meetingTranscriptionMembers, {
    meetingTranscriptionPrepare: (window, options) => live.prepareMeetingTranscription(window, options),
    meetingTranscriptionCancel: () => live.cancelMeetingTranscriptionPrepare(),
    meetingTranscriptionStart: (window, options) => live.startMeetingTranscriptionSession(window, options),
    meetingTranscriptionTakeLost: () => live.takeLost(),
    getRecordedNoteId: () => live.current?.noteId ?? null,
    meetingTranscriptionStop: (_window, sessionId) => live.stop(sessionId),
    meetingTranscriptionMakeWay: (window, sessionId) => {
      if (live.current?.isSession(sessionId, window)) live.current.makeWay();
    },
    meetingTranscriptionSend: (_window, bytes, source, heardAt) => {
      if (!(bytes instanceof Uint8Array) || !isTrackKind(source)) return;
      const time = isNumber(heardAt) && { capturedAt: heardAt - msOf(bytes.byteLength) };
      live.sendMeetingAudio(source, { bytes, ...time });
    },
    meetingCaptureEvent: (_window, sessionId, event) =>
      recordMeetingCaptureEvent(live.current?.capture, sessionId, event, log),
    meetingTranscriptionSetSystemAudioAvailable: async (window, sessionId, available) => {
      if (!live.current?.isSession(sessionId, window)) return STALE_SESSION;
      await watcher.setRecordingSystemAudioAvailable(sessionId, available === true);
      return { success: true };
    },
  });
}
