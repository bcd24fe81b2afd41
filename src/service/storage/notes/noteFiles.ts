/** Keeps every live note as a file too, in a directory for each folder. */
export interface NoteFiles {
  /** False until a window turns the files on. */
  readonly enabled: boolean;
  /**
   * Notes or folders changed. The files find out which, but for a note whose row stays as it is. What fails is logged
   * there, nothing is thrown.
   */
  follow(noteId?: number): void;
}
