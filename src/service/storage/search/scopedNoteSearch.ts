import type { FoundNote, NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { NoteLists } from '../notes/noteLists.ts';
import type { Notes } from '../notes/notes.ts';
import type { NoteSearch, SearchScope } from './noteSearch.ts';
import { searchWords } from './noteSearchQuery.ts';
import { type NoteVectors, passageAt, type VectorHit } from './noteVectors.ts';
import type { VectorUpkeep } from './vectorUpkeep.ts';

interface ScopedSearchNeeds {
  database: { noteSearch: NoteSearch; noteLists: NoteLists; notes: Notes };
  vectors: NoteVectors;
  meanings: Pick<VectorUpkeep, 'catchUp'>;
  logger: Logger;
}

interface ScopedSearch extends SearchScope {
  query: string;
  limit: number;
}

const MIN_VECTOR_SCORE = 0.3;
/** Damps the lead of the first places, so that a note which both searches find comes before the best of one. */
const RRF_K = 60;

/** Merges two rankings by reciprocal rank. Answers note ids. */
export function fuseRankings(
  rows: readonly Pick<NoteItem, 'id'>[],
  hits: readonly Pick<VectorHit, 'noteId'>[],
  limit: number,
): number[] {
  const scores = new Map<number, number>();
  for (const ranking of [rows.map(({ id }) => id), hits.map(({ noteId }) => noteId)]) {
    for (const [place, id] of ranking.entries()) scores.set(id, (scores.get(id) ?? 0) + 1 / (RRF_K + place));
  }
  const best = [...scores].sort(([, a], [, b]) => b - a);
  return best.slice(0, limit).map(([id]) => id);
}

/** By words and by meaning at once. */
async function hybridSearch(
  { database, vectors }: ScopedSearchNeeds,
  { query, limit, spaceId, folderId }: ScopedSearch,
): Promise<FoundNote[]> {
  const { noteSearch, noteLists, notes } = database;
  // Weak hits and those outside the folder fall away below.
  const wanted = limit * (folderId === null ? 2 : 4);
  const place = spaceId === null ? undefined : { space_id: spaceId };
  const nearest = await vectors.search(query, wanted, place);
  const hits = nearest.filter(({ score }) => score > MIN_VECTOR_SCORE);

  const candidates = hits.map(({ noteId }) => noteId);
  const inScope = new Set(noteLists.getNoteIdsInScope(spaceId, folderId, candidates));
  const kept = hits.filter(({ noteId }) => inScope.has(noteId));
  const rows = await noteSearch.searchNotes(query, wanted, spaceId, folderId);
  const found = new Map(rows.map((row) => [row.id, row]));
  const starts = new Map(kept.map(({ noteId, start }) => [noteId, start]));
  return fuseRankings(rows, kept, limit).flatMap((id) => {
    const note = found.get(id) ?? notes.getNote(id);
    const start = starts.get(id);
    if (!note) return [];
    // What holds the very words goes before what means the same
    return start && !('passage' in note) ? { ...note, passage: passageAt(note, start) } : note;
  });
}

/** By meaning, too, as soon as the vector index can help. A query without words finds nothing. */
export async function runNoteSearch(needs: ScopedSearchNeeds, search: ScopedSearch): Promise<FoundNote[]> {
  if (needs.vectors.isReady() && searchWords(search.query).length > 0) {
    try {
      await needs.meanings.catchUp();
      return await hybridSearch(needs, search);
    } catch (error) {
      const details = { error: String(error) };
      needs.logger.warn('Semantic search failed, falling back to FTS5', details, 'notes');
    }
  }
  const { query, limit, spaceId, folderId } = search;
  return needs.database.noteSearch.searchNotes(query, limit, spaceId, folderId);
}
