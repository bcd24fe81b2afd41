import type { Logger } from '../../../shared/logger.ts';
import type { Translate } from '../../../shared/translate.ts';
import type { Shell, ShellWindow } from '../../../shell/index.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { SidecarPidFiles } from '../../core/processes/sidecarPidFiles.ts';
import type { Speakers } from '../../speakers/createSpeakers.ts';
import type { createSpeech } from '../../speech/createSpeech.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { NoteEffects } from '../../storage/notes/noteEffects.ts';
import type { MeetingAudioArchive } from '../archive/meetingAudioArchive.ts';
import type { LogMeetingEvent } from '../capture/records.ts';
import type { NoteLines } from '../noteLines.ts';

export interface PostMeetingNeeds {
  hub: Hub;
  shell: Pick<Shell, 'revealPath'>;
  database: DatabaseManager;
  archive: MeetingAudioArchive;
  noteLines: NoteLines;
  notes: { effects: Pick<NoteEffects, 'noteUpdated' | 'writeCopies' | 'soundKept'> };
  speech: Pick<ReturnType<typeof createSpeech>, 'whisper' | 'parakeet' | 'voiceActivity' | 'downloads'>;
  speakers: Speakers;
  /** A note's speakers or words changed, which labels may depend on. */
  namesChanged(noteId: number): void;
  pidFiles: SidecarPidFiles;
  controlPanel(): ShellWindow | null;
  isAnyRecording(): boolean;
  isNoteRecording(noteId: number): boolean;
  trackTelemetry(event: string, properties: Record<string, string | boolean>): void;
  translate: Translate;
  log: LogMeetingEvent;
  logger: Logger;
}
