import { only } from '../../../shared/bridge/member.ts';
import { noteMembers } from '../../../shared/bridge/notes.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { DatabaseManager } from '../databaseManager.ts';
import { positiveIdOrNull } from '../values.ts';
import type { NoteVectors } from './noteVectors.ts';
import { type ReindexNeeds, reindexNotes } from './reindexNotes.ts';
import { runNoteSearch } from './scopedNoteSearch.ts';

export interface SearchChannelNeeds {
  database: DatabaseManager;
  vectors: NoteVectors;
  logger: Logger;
}

const members = only(
  noteMembers,
  'searchNotes',
  'searchNoteList',
  'semanticSearchNotes',
  'semanticReindexAll',
);

export function registerSearchChannels(hub: Hub, needs: SearchChannelNeeds): void {
  hub.handle(members, {
    searchNotes: (_window, query, limit, spaceId, folderId) =>
      needs.database.noteSearch.searchNotes(query, positiveIdOrNull(limit) ?? undefined, spaceId, folderId),
    searchNoteList: (_window, query, spaceId) => needs.database.noteSearch.searchNoteList(query, spaceId),
    semanticSearchNotes: (_window, query, limit, spaceId = null, folderId = null) =>
      runNoteSearch(needs, { query, limit: positiveIdOrNull(limit) ?? 5, spaceId, folderId }),
    semanticReindexAll: (_window, below = Infinity) => {
      const noteIds = needs.database.noteLists.getNoteIdsInScope().filter((id) => id < below);
      const tell: ReindexNeeds['tell'] = (progress) =>
        hub.push.broadcastToWindows('onSemanticReindexProgress', progress);
      return reindexNotes({ ...needs, noteIds, tell });
    },
  });
}
