/** More than a few thousand words never reach a speech model, as its hints have a budget. */
export const DICTIONARY_IMPORT_MAX_TERMS = 5000;
/** In UTF-16 code units. Anything longer is a sentence that was pasted in error. */
export const DICTIONARY_TERM_MAX_LENGTH = 100;

const controlCharacter = /\p{Cc}/u;

const isTerm = (entry: unknown): entry is string => {
  if (typeof entry !== 'string' || controlCharacter.test(entry)) return false;
  const { length } = entry.trim();
  return length > 0 && length <= DICTIONARY_TERM_MAX_LENGTH;
};

/** What the dictionary takes of a list of additions. Too long a list is refused whole. */
export function boundDictionaryAdditions(add: unknown): string[] {
  if (!Array.isArray(add)) return [];
  if (add.length > DICTIONARY_IMPORT_MAX_TERMS) {
    throw new Error(`Import at most ${DICTIONARY_IMPORT_MAX_TERMS} terms at a time`);
  }
  return add.filter(isTerm);
}
