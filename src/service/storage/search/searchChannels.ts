import { dictationSearchMembers } from '../../../shared/bridge/history.ts';
import { only } from '../../../shared/bridge/member.ts';
import { noteMembers } from '../../../shared/bridge/notes.ts';
import type { Logger } from '../../../shared/logger.ts';
import { toNoteListItem } from '../../../shared/notes/notePaging.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { DatabaseManager } from '../databaseManager.ts';
import { positiveIdOrNull } from '../values.ts';
import type { NoteVectors } from './noteVectors.ts';
import { type ReindexNeeds, reindexNotes } from './reindexNotes.ts';
import { runNoteSearch } from './scopedNoteSearch.ts';
import type { VectorUpkeep } from './vectorUpkeep.ts';

interface SearchChannelNeeds {
  database: DatabaseManager;
  vectors: NoteVectors;
  meanings: Pick<VectorUpkeep, 'catchUp'>;
  logger: Logger;
}

const MOST_BY_MEANING = 5;

const members = only(
  noteMembers,
  'searchNotes',
  'searchNoteList',
  'semanticSearchNotes',
  'semanticReindexAll',
);

export function registerSearchChannels(hub: Hub, needs: SearchChannelNeeds): void {
  hub.handle(dictationSearchMembers, {
    searchTranscriptions: (_window, query, limit) =>
      needs.database.dictationSearch.searchTranscriptions(query, positiveIdOrNull(limit) ?? undefined),
  });
  hub.handle(members, {
    searchNotes: (_window, query, limit, spaceId, folderId) =>
      needs.database.noteSearch.searchNotes(query, positiveIdOrNull(limit) ?? undefined, spaceId, folderId),
    async searchNoteList(_window, query, spaceId = null) {
      const { noteSearch, dictationSearch } = needs.database;
      const found = await noteSearch.searchNoteList(query, spaceId);
      // Notes that only seem alike would stand before a dictation that holds the very words
      if (found.length > 0 || dictationSearch.searchTranscriptions(query, 1).length > 0) return found;
      const respelled = await noteSearch.searchRespelled(query, spaceId);
      const near = await runNoteSearch(needs, { query, limit: MOST_BY_MEANING, spaceId, folderId: null });
      const others = near.filter(({ id }) => !respelled.some((note) => note.id === id));
      return [
        ...respelled,
        ...others.map((note) => ({
          ...toNoteListItem(note),
          holdsAll: false,
          ...(note.passage && { preview: note.passage }),
        })),
      ];
    },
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
