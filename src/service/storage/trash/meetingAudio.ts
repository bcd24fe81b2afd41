import type { MeetingAudioMeta } from '../../../shared/meetings/audioMeta.ts';
import type { SetAside } from '../files/setAsideChannels.ts';

/** The recordings of meetings. They stay exactly as long as their note has a row, in Recently deleted or not. */
export interface MeetingAudio extends SetAside {
  read(noteId: number): Pick<MeetingAudioMeta, 'sessions'> | null;
  /**
   * Deletes those of notes that this database has purged, and of no others: another database may be put in its place,
   * or back into it. Fails only when something is left on the disk.
   */
  sweepPurged(): Promise<void>;
}
