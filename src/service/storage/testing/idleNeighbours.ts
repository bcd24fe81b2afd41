import type { NoteNeighbours } from '../notes/noteNeighbours.ts';
import type { NoteVectors } from '../search/noteVectors.ts';
import type { TeamAccount } from '../trash/teamRetention.ts';

/** An index whose server does not run. */
export const idleVectors: NoteVectors = {
  isReady: () => false,
  deleteNote: async () => false,
  search: async () => [],
  reindexAll: async (notes) => ({ failed: notes.length }),
};

/** Areas that do nothing about a note, and forbid nothing. */
export const idleNeighbours: NoteNeighbours = {
  files: { enabled: false, follow: () => undefined },
  indexes: { expectChanges: () => undefined },
  labels: { noteChanged: () => undefined },
  meetings: {
    isTranscriptLocked: () => false,
    isNoteRecording: () => false,
    participantsChanged: () => undefined,
  },
  canDeleteFolder: () => true,
};

export const signedOutAccount: TeamAccount = { getOrg: () => null, onChange: () => () => undefined };
