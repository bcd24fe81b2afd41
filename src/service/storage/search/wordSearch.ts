import { editDistance } from '../../../shared/editDistance.ts';
import type { Store } from '../store.ts';
import { matchEachWord, matchWords, otherSpellings, searchWords } from './noteSearchQuery.ts';
import { firstTiers, partsTier, type SearchTier } from './searchTiers.ts';
import { WordIndex } from './wordIndex.ts';

/** A pasted page asks for no more of its words. */
const MOST_WORDS = 30;
/** For all words of a search together. */
const MOST_PARTS = 300;
/** For each that stands nowhere, all words are looked through. */
const MOST_RESPELLED = 4;
/** Every so many letters one may be mistyped. */
const LETTERS_A_SLIP = 4;
/** Beside the best, a text that holds only words which stand everywhere is no find. */
const LEAST_SHARE_OF_BEST = 0.5;

export interface SearchedTable {
  name: 'notes' | 'transcriptions';
  hasTitle: boolean;
  /** SQL for the ids that may be found, with the parameters of `scope`. */
  condition: string;
  scope?: Record<string, unknown>;
  /** SQL for the best one first, where both hold the words equally. */
  order(tier: SearchTier): string;
}

export interface FoundTexts {
  /** The nearest first. */
  ids: number[];
  /** False where no text holds all of the words, and these hold the most telling of them. */
  holdAll: boolean;
}

/** Finds the texts that hold what was typed, by the indexes of their words. */
export class WordSearch {
  readonly index: WordIndex;
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
    this.index = new WordIndex(store);
  }

  find(table: SearchedTable, query: string, limit: number): FoundTexts {
    const words = searchWords(query).slice(0, MOST_WORDS);
    if (words.length === 0) return { ids: [], holdAll: true };
    this.index.catchUp();
    const found: number[] = [];
    const add = (tier: SearchTier) => {
      const more = this.#matches(table, tier, found, limit - found.length);
      found.push(...more.map(({ id }) => id));
    };
    const spelledOtherwise = otherSpellings(query).map((match) => ({ match }));
    for (const tier of [...firstTiers(words, table.hasTitle), ...spelledOtherwise])
      if (found.length < limit) add(tier);
    if (found.length < limit)
      add(partsTier(words, (part) => this.#wordsWith(part, MOST_PARTS / words.length)));
    const holdAll = found.length > 0 || words.length === 1;
    return { ids: holdAll ? found : this.#holdingSome(table, query, limit), holdAll };
  }

  /**
   * For a question in whole sentences. Rare words tell the most, and it doesn't matter how much else a text holds: what was
   * asked for may be one sentence of an hour's talk.
   */
  #holdingSome(table: SearchedTable, query: string, limit: number): number[] {
    const { name, condition, scope = {} } = table;
    const total = this.#store.sql<number>(`SELECT COUNT(*) FROM ${name}`).pluck().get() ?? 0;
    const holding = this.#store
      .sql<number>(`SELECT rowid FROM ${name}_fts WHERE ${name}_fts MATCH ?`)
      .pluck();
    const scores = new Map<number, number>();
    for (const match of matchEachWord(query).slice(0, MOST_WORDS)) {
      const ids = holding.all(match);
      for (const id of ids) scores.set(id, (scores.get(id) ?? 0) + Math.log((total + 1) / ids.length));
    }
    // The index itself would take longer to look them up
    const inScope = this.#store
      .sql<number>(`
        SELECT rowid FROM (SELECT value AS rowid FROM json_each(@holders)) AS ${name}_fts WHERE ${condition}`)
      .pluck();
    const scoreOf = (id = 0) => scores.get(id) ?? 0;
    const found = inScope
      .all({ ...scope, holders: JSON.stringify([...scores.keys()]) })
      .sort((id, other) => scoreOf(other) - scoreOf(id) || other - id);
    const least = scoreOf(found[0]) * LEAST_SHARE_OF_BEST;
    return found.filter((id) => scoreOf(id) >= least).slice(0, limit);
  }

  /**
   * Few notes are deleted or lie in another space, so it is cheaper to leave those out than to look each match up. The
   * sum keeps SQLite from asking the index for one note after the other.
   */
  #matches(table: SearchedTable, tier: SearchTier, found: readonly number[], limit: number) {
    const { name, condition, scope = {}, order } = table;
    return this.#store
      .sql<{ id: number }>(`
        SELECT rowid AS id FROM ${name}_fts WHERE ${name}_fts MATCH @match AND ${condition}
          AND rowid + 0 NOT IN (SELECT value FROM json_each(@found))
        ORDER BY ${order(tier)} LIMIT @limit`)
      .all({ ...scope, match: tier.match, found: JSON.stringify(found), limit });
  }

  /** With the nearest words that stand somewhere, in place of those that stand nowhere. Null where one has none. */
  respell(query: string): string | null {
    const words = searchWords(query);
    if (words.length > MOST_RESPELLED) return null;
    const spelled: string[] = [];
    for (const word of words) {
      const written = this.#isWritten(word) ? word : this.#nearestTo(word);
      if (written === undefined) return null;
      spelled.push(written);
    }
    return spelled.some((word, at) => word !== words[at]) ? spelled.join(' ') : null;
  }

  #isWritten(word: string): boolean {
    const match = matchWords([word]);
    const holds = (table: string) =>
      this.#store.sql(`SELECT 1 FROM ${table}_fts WHERE ${table}_fts MATCH ? LIMIT 1`).get(match);
    return Boolean(holds('notes') || holds('transcriptions'));
  }

  /** With fewer slips than pieces, one piece is as it was meant: few words are left to compare. */
  #nearestTo(word: string): string | undefined {
    const slips = Math.floor(word.length / LETTERS_A_SLIP);
    const size = Math.ceil(word.length / (slips + 1));
    const pieces = Array.from({ length: slips + 1 }, (_, at) =>
      word.slice(at * size, (at + 1) * size),
    ).filter(Boolean);
    const alike = this.#store.sql<string>(`
      SELECT word FROM indexed_words WHERE abs(length(word) - ?) <= ?
        AND EXISTS (SELECT 1 FROM json_each(?) WHERE instr(word, value))`);
    let nearest: { word?: string; distance: number } = { distance: slips + 1 };
    for (const other of alike.pluck().all(word.length, slips, JSON.stringify(pieces))) {
      const distance = editDistance(word, other);
      if (distance < nearest.distance) nearest = { word: other, distance };
    }
    return nearest.word;
  }

  /** Shorter ones first: they are nearer to it. */
  #wordsWith(part: string, most: number): string[] {
    const words = this.#store.sql<string>(
      'SELECT word FROM indexed_words WHERE instr(word, ?) > 1 ORDER BY length(word) LIMIT ?',
    );
    return words.pluck().all(part, Math.ceil(most));
  }
}
