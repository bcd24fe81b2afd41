import { meetingAudioMembers, postMeetingMembers } from '../../../shared/bridge/postMeeting.ts';
import type { Shell } from '../../../shell/index.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { MeetingPlayback } from '../archive/meetingPlayback.ts';
import type { QwenDownloads } from '../engines/qwenDownloads.ts';
import {
  audioToReveal,
  getMeetingAudioStatus,
  getMeetingPipelineInfo,
  type NoteAudioNeeds,
} from './noteAudioInfo.ts';
import type { PassEngines } from './passEngines.ts';
import type { ReprocessQueue } from './reprocessQueue.ts';
import type { ReprocessRequests } from './reprocessRequests.ts';

interface Needs extends NoteAudioNeeds {
  queue: ReprocessQueue;
  requests: ReprocessRequests;
  engines: PassEngines;
  playback: MeetingPlayback;
  qwen: QwenDownloads;
  shell: Pick<Shell, 'revealPath'>;
}

export function registerPostMeetingChannels(hub: Hub, needs: Needs): void {
  const { queue, requests, engines, playback, qwen, shell } = needs;
  hub.handle(meetingAudioMembers, {
    getMeetingPlayback: (_window, noteId) => playback.getPlayback(noteId),
    getMeetingAudioStatus: (_window, noteId) => getMeetingAudioStatus(noteId, needs),
    revealMeetingAudio: async (_window, noteId) => {
      const path = audioToReveal(noteId, needs);
      if (path) await shell.revealPath(path);
      return { success: path !== null };
    },
    getMeetingAudioUsage: () => needs.archive.usage(),
  });
  hub.handle(postMeetingMembers, {
    rebuildMeetingTranscript: (_window, noteId) => requests.rebuildMeetingTranscript(noteId),
    reprocessMeetingNote: (_window, noteId, wanted) => requests.requestMeetingReprocess(noteId, wanted),
    cancelMeetingReprocess: (_window, noteId) => queue.cancelMeetingReprocess(noteId),
    getMeetingPipelineInfo: (_window, noteId) => getMeetingPipelineInfo(noteId, needs),
    getReprocessQueueStatus: () => queue.getReprocessQueueStatus(),
    listReprocessEngines: () => engines.listEngines(),
    listDiarizationEngines: () => engines.listDiarizers(),
    setPostMeetingEngines: (_window, chosen) => engines.setPostMeetingEngines(chosen),
    downloadQwenAsrModel: (_window, model) => qwen.downloadQwenAsrModel(model),
  });
}
