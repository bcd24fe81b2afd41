/** The recordings of meetings. They stay exactly as long as their note has a row, in Recently deleted or not. */
export interface MeetingAudio {
  /** Fails only when something is left on the disk. */
  delete(noteId: number): Promise<void>;
  /**
   * Deletes the recordings of every note that is gone, and answers which. Asks for the ids after it has listed its own
   * folders: else a meeting that is stored meanwhile would look like one of a note that is gone.
   */
  sweepOrphans(existingNoteIds: () => readonly number[]): Promise<number[]>;
}
