/*
 * Connects the CLI routes to the meetings' post-meeting services and starts the bridge with the
 * resulting handlers. The queue and the engines are asked through small closures, so a request
 * sees their state at that moment and not the state at start.
 */
import type { Logger } from '../../../shared/logger.ts';
import type { Meetings } from '../../meetings/createMeetings.ts';
import { listLocalTranscriptionModels } from '../../speech/localTranscriptionModels.ts';
import type { RunningWork } from '../runningWork.ts';
import { startCliBridge } from './cliBridge.ts';
import { type RouteNeeds, routeHandlers } from './routeHandlers.ts';

export type OpenCliBridgeNeeds = Omit<
  RouteNeeds,
  'isRecording' | 'isQueued' | 'canRunPass' | 'listModels' | 'transcribe'
> & {
  meetings: Pick<Meetings, 'postMeeting' | 'isNoteRecording'>;
  work: RunningWork;
  logger: Logger;
};

/** Starts the bridge over the application's own stores and engines. */
export function openCliBridge(needs: OpenCliBridgeNeeds) {
  const { meetings, work, logger } = needs;
  const { queue, engines, transcribeLocalFile } = meetings.postMeeting;
  const handlers = routeHandlers({
    ...needs,
    isRecording: meetings.isNoteRecording,
    isQueued: (noteId) => queue.holds(noteId),
    canRunPass: () => engines.canRunPass(),
    listModels: () => listLocalTranscriptionModels(engines.deps()),
    // The signal that the running work hands out replaces the caller's in the options, and the
    // caller's goes to the running work instead. The transcription thus has one signal to listen
    // to.
    transcribe: (path, options) =>
      work.run((signal) => transcribeLocalFile(path, { ...options, signal }), options.signal),
  });
  return startCliBridge({ handlers, logger });
}
