/*
 * Names what the upload code needs from the rest of the service, so that its functions take one
 * object and no globals. The channels, the engine choice and the jobs are handed the same object,
 * which is how they come to share state such as the running work.
 */
import type { Logger } from '../../../shared/logger.ts';
import type { Translate } from '../../../shared/translate.ts';
import type { Shell } from '../../../shell/index.ts';
import type { AudioPaths } from '../../core/hub/audioPaths.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { UploadCancelRegistry } from '../../core/hub/uploadCancelRegistry.ts';
import type { MeetingAudioArchive } from '../../meetings/archive/meetingAudioArchive.ts';
import type { Meetings } from '../../meetings/createMeetings.ts';
import type { Speakers } from '../../speakers/createSpeakers.ts';
import type { CloudSpeech } from '../../speech/cloud/createCloudSpeech.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { NoteEffects } from '../../storage/notes/noteEffects.ts';
import type { RunningWork } from '../runningWork.ts';

export interface UploadNeeds {
  userData: string;
  hub: Hub;
  /**
   * Narrowed with Pick, here and below, so using another part of these services means widening the
   * type first.
   */
  shell: Pick<Shell, 'dialogs'>;
  audioPaths: AudioPaths;
  /**
   * Has to be the same registry for starting and cancelling, or a cancel finds no request.
   */
  uploadCancels: UploadCancelRegistry;
  database: DatabaseManager;
  effects: NoteEffects;
  archive: MeetingAudioArchive;
  meetings: Pick<Meetings, 'postMeeting' | 'isNoteRecording'>;
  speakers: Pick<Speakers, 'diarization' | 'naming' | 'embedder'>;
  cloudSpeech: Pick<CloudSpeech, 'transcribeFile'>;
  /** A note's speakers or words changed, which labels may depend on. */
  namesChanged(noteId: number): void;
  work: RunningWork;
  translate: Translate;
  logger: Logger;
}
