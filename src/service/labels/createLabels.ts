import type { Hub } from '../core/hub/hub.ts';
import type { DatabaseManager } from '../storage/databaseManager.ts';
import type { NoteCache } from '../transcripts/noteCache.ts';
import { registerLabelChannels } from './labelChannels.ts';
import { LabelService, type LabelServiceNeeds } from './labelService.ts';

export interface LabelNeeds extends Pick<LabelServiceNeeds, 'vectors' | 'logger'> {
  database: DatabaseManager;
  hub: Hub;
  noteCache: NoteCache;
}

/** Labels on notes: those that the user sets, and those that the classifier finds by them. No pass runs at the start. */
export function createLabels({ database, hub, noteCache, vectors, logger }: LabelNeeds) {
  const service = new LabelService({ database, vectors, push: hub.push, logger });
  registerLabelChannels(hub, { database, service, noteCache });
  return {
    /** Its invitees, its voices or its title may be others now. */
    noteChanged: (noteId: number) => service.passes.noteChanged(noteId),
    stop: () => service.passes.stop(),
  };
}
