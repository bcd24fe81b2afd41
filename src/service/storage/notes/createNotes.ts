/*
 * Builds the note and folder services around one database and opens them to windows through the
 * hub. A single `NoteEffects` is shared by `NoteEdits` and `FolderEdits`, so what follows from a
 * change runs through the same object whoever made it. The same instances are registered for the
 * channels and returned, which lets other callers in the service work on the state that windows
 * use.
 */
import type { Logger } from '../../../shared/logger.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { DatabaseManager } from '../databaseManager.ts';
import { FolderEdits } from './folderEdits.ts';
import { registerNoteChannels } from './noteChannels.ts';
import { NoteEdits } from './noteEdits.ts';
import { NoteEffects } from './noteEffects.ts';
import type { NoteNeighbours } from './noteNeighbours.ts';
import { UnwrittenTexts } from './unwrittenTexts.ts';

interface NotesNeeds {
  userData: string;
  database: DatabaseManager;
  neighbours: NoteNeighbours;
  hub: Hub;
  logger: Logger;
}

/** Lets windows work with notes and folders. Whoever else changes a note reports it to `effects`. */
export function createNotes({ userData, database, neighbours, hub, logger }: NotesNeeds) {
  const { notes, noteLists, meetingNotes, containers } = database;
  const { push } = hub;
  const effects = new NoteEffects({ notes, neighbours, push, logger });
  const noteEdits = new NoteEdits({ notes, containers, meetingNotes, effects, neighbours });
  const folderEdits = new FolderEdits({ containers, effects, neighbours, push });
  const unwritten = new UnwrittenTexts({ userData, owners: database.noteFileOwners, logger });
  // Goes through `noteEdits`, so the edits must exist by now. It is called before the channels are
  // registered.
  unwritten.restore(noteEdits);
  registerNoteChannels(hub, { notes, noteLists, containers, noteEdits, folderEdits, unwritten });
  return { effects, noteEdits, folderEdits, unwritten };
}
