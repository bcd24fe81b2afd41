import type { TranscriptBusyState } from '../../../shared/bridge/meetingRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Push } from '../../core/hub/hub.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { ReadAudioMeta } from '../matching/noteCalendarContext.ts';
import type { SpeakerSettings } from '../speakerSettings.ts';

/** The voices of the meeting that is being recorded. */
interface LiveVoices {
  getSpeakerEmbedding(liveId: string): Float32Array | null;
  mapSpeaker(liveId: string, profileId: number | null, name: string, noteId: number): unknown;
}

export interface NamingNeeds {
  database: DatabaseManager;
  push: Push;
  settings: Pick<SpeakerSettings, 'speakerConfirmThreshold'>;
  readAudioMeta: ReadAudioMeta;
  /** Null for every note but the one being recorded: an old note's `speaker_0` is not the running meeting's. */
  liveVoicesOf(noteId: number): LiveVoices | null;
  /** Set while a post-meeting pass is about to give the note's voices new ids. */
  transcriptBusyState(noteId: number): TranscriptBusyState | null;
  /** A label may depend on who spoke. */
  namesChanged(noteId: number): void;
  logger: Logger;
}
