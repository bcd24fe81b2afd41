/*
 * Times a whole note search against a vector server, without the cost of computing embeddings. The
 * notes already in the given folder are indexed first, with made-up vectors, and then one query
 * for a rare word runs over and over, each run giving a value in milliseconds. HOME points to that
 * folder until the server has stopped.
 */
import { SidecarPidFiles } from '../../src/service/core/processes/sidecarPidFiles.ts';
import { QdrantManager } from '../../src/service/llm/search/qdrantManager.ts';
import { VectorIndex } from '../../src/service/llm/search/vectorIndex.ts';
import { DatabaseManager } from '../../src/service/storage/databaseManager.ts';
import { reindexNotes } from '../../src/service/storage/search/reindexNotes.ts';
import { runNoteSearch } from '../../src/service/storage/search/scopedNoteSearch.ts';
import { TEXT_EMBEDDING_SIZE } from '../../src/shared/engines/onnxProtocol.ts';
import { silentLogger as logger } from '../../src/shared/logger.ts';
import { numbers, RARE_WORD } from '../../tests/data/madeText.ts';
import type { Figure } from './figure.ts';

const RUNS = 101;

/** The whole search in the notes of `fillDatabase`, with the real vector server and embeddings that take no time. */
export async function searchByMeaning(userData: string): Promise<Figure> {
  const { HOME } = process.env;
  // The server keeps its data under the home folder, where the user's own lies.
  process.env.HOME = userData;
  const random = numbers(1);
  // Each call draws fresh numbers, so a vector has the right length but says nothing about its
  // text. That is enough here, as only the time of a search counts and not which notes it finds.
  const embedText = async () => Float32Array.from({ length: TEXT_EMBEDDING_SIZE }, () => random());
  const server = new QdrantManager({ logger, pidFiles: new SidecarPidFiles(userData) });
  const vectors = new VectorIndex({ server, embeddings: { isAvailable: () => true, embedText }, logger });
  const database = new DatabaseManager({ userData, logger });
  try {
    const noteIds = database.noteLists.getNoteIdsInScope();
    const { success } = await reindexNotes({ database, vectors, noteIds, tell: () => undefined });
    // Searches in an index with gaps would still give times, but not those of the whole search.
    if (!success) throw new Error('The notes could not be indexed');
    const values: number[] = [];
    while (values.length < RUNS) {
      // Taken anew in each round, so that the indexing above stays out of the values.
      const startedAt = performance.now();
      await runNoteSearch(
        { database, vectors, meanings: { catchUp: async () => undefined }, logger },
        { query: RARE_WORD, limit: 5, spaceId: null, folderId: null },
      );
      values.push(performance.now() - startedAt);
    }
    return { name: 'Search by meaning, less the embedding', unit: 'ms', aim: 20, values };
  } finally {
    await server.stop();
    database.db?.close();
    process.env.HOME = HOME;
  }
}
