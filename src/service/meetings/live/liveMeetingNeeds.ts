import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import type { Push } from '../../core/hub/hub.ts';
import type { MeetingAudioArchive } from '../archive/meetingAudioArchive.ts';
import type { CaptureFolder } from '../capture/captureFolder.ts';
import type { LogMeetingEvent } from '../capture/records.ts';
import type { NoteLines } from '../noteLines.ts';
import type { AtStop } from '../postmeeting/atStop.ts';
import type { WrapUps } from '../postmeeting/wrapUps.ts';
import type { RecordingWatcher } from '../recordingWatcher.ts';
import type { MeetingSystemAudioPlan } from '../systemAudio/systemAudioSources.ts';
import type { LocalSpeech } from './ears.ts';
import type { EchoCanceller } from './echoControl.ts';
import type { SpeakerFinders } from './liveSpeakers.ts';
import type { CloudSpeech } from './streams/meetingStreamingProviders.ts';

export interface LiveMeetingNeeds {
  platform: Platform;
  planSystemAudio(options?: { refresh?: boolean }): Promise<MeetingSystemAudioPlan>;
  canceller: EchoCanceller;
  captureFolder: CaptureFolder;
  archive: Pick<MeetingAudioArchive, 'read'>;
  speech: LocalSpeech;
  cloud: CloudSpeech;
  speakers: SpeakerFinders;
  watcher: RecordingWatcher;
  /** Takes a recording over when it has stopped. */
  atStop: Omit<AtStop, 'recoverRecording'>;
  noteLines: NoteLines;
  restoreNote(noteId: number): unknown;
  wrapUps: Pick<WrapUps, 'track'>;
  controlPanel(): ShellWindow | null;
  push: Push;
  log: LogMeetingEvent;
  timeAsleep?(): number;
  logger: Logger;
}
