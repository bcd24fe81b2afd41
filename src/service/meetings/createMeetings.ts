import { join } from 'node:path';
import { CaptureFolder } from './capture/captureFolder.ts';
import { CaptureRecovery } from './capture/captureRecovery.ts';
import { MeetingDiagnosticsLog } from './capture/meetingDiagnosticsLog.ts';
import { createMeetingDetection, type DetectionNeeds } from './detection/createMeetingDetection.ts';
import { registerLiveMeetingChannels } from './live/liveMeetingChannels.ts';
import type { LiveMeetingNeeds } from './live/liveMeetingNeeds.ts';
import { LiveMeetings } from './live/liveMeetings.ts';
import { NoteLines } from './noteLines.ts';
import { createPostMeeting } from './postmeeting/createPostMeeting.ts';
import type { PostMeetingNeeds } from './postmeeting/postMeetingNeeds.ts';
import { MeetingAecManager } from './systemAudio/meetingAecManager.ts';
import { createSystemAudioSources, type SystemAudioSourceNeeds } from './systemAudio/systemAudioSources.ts';

export type MeetingsNeeds = DetectionNeeds &
  SystemAudioSourceNeeds &
  Omit<PostMeetingNeeds, 'noteLines' | 'isNoteRecording' | 'isAnyRecording'> &
  Pick<LiveMeetingNeeds, 'speech' | 'cloud' | 'speakers' | 'restoreNote' | 'controlPanel' | 'log'>;

export type Meetings = ReturnType<typeof createMeetings>;

/** Made before the area itself: the archive, which storage and speakers need first, writes there too. */
export const createMeetingLog = (userData: string) =>
  new MeetingDiagnosticsLog({ directory: join(userData, 'logs') }).log;

/** Records meetings, writes them down while they run, and hands them on when they stop. */
export function createMeetings(needs: MeetingsNeeds) {
  const { hub } = needs;
  const systemAudio = createSystemAudioSources(needs);
  const captureFolder = new CaptureFolder(needs.userData, needs.database.noteFileOwners);
  const watcher = createMeetingDetection(needs, systemAudio.getAudioCaptureHelperPids);

  const isAnyRecording = (): boolean => live.current?.capture.isOpen() ?? false;
  const isNoteRecording = (noteId: number): boolean => isAnyRecording() && live.current?.noteId === noteId;
  const noteLines = new NoteLines({
    ...needs,
    notes: needs.database.notes,
    effects: needs.notes.effects,
    push: hub.push,
  });
  const postMeeting = createPostMeeting({ ...needs, noteLines, isAnyRecording, isNoteRecording });
  const { atStop, wrapUps } = postMeeting;
  const live: LiveMeetings = new LiveMeetings({
    ...needs,
    planSystemAudio: systemAudio.plan,
    canceller: new MeetingAecManager(needs),
    captureFolder,
    watcher,
    atStop,
    wrapUps,
    noteLines,
    push: hub.push,
  });
  registerLiveMeetingChannels(hub, live, { ...needs, watcher });
  const isBusy = (): boolean => live.isBusy || wrapUps.isRunning;
  const recovery = new CaptureRecovery({
    folder: captureFolder,
    recoverRecording: (noteId, tracks) => atStop.recoverRecording(noteId, tracks),
    isBusy,
    logger: needs.logger,
  });

  return {
    systemAudio,
    postMeeting,
    startManualMeeting: () => watcher.startManualMeeting(),
    isAnyRecording,
    isNoteRecording,
    /** From a meeting's start until its last words are transcribed. */
    isRunning: (): boolean => live.isBusy,
    /** Until its sound is in the archive too. */
    isBusy,

    async start(): Promise<void> {
      watcher.start();
      void systemAudio.windows.getCapability();
      await recovery.start();
    },
    stop() {
      recovery.stop();
      noteLines.stop();
      return Promise.all([watcher.stop(), live.shutDown(), postMeeting.stop()]);
    },
  };
}
