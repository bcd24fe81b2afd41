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
  /** While a post-meeting pass gives the note's voices new ids. */
  isTranscriptLocked(noteId: number): boolean;
  /** A label may depend on who spoke. */
  namesChanged(noteId: number): void;
  logger: Logger;
}
