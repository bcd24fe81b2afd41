/** More than a few thousand words never reach a speech model, as its hints have a budget. */
export const DICTIONARY_IMPORT_MAX_TERMS = 5000;
/** In UTF-16 code units. Anything longer is a sentence that was pasted in error. */
export const DICTIONARY_TERM_MAX_LENGTH = 100;
export const DICTIONARY_IMPORT_MAX_LINE_LENGTH = 2000;
/** Tested before a file is read. */
export const DICTIONARY_IMPORT_MAX_FILE_BYTES = 1 << 20;

const EXCERPT_LENGTH = 60;

interface InvalidDictionaryEntry {
  /** From 1. */
  line: number;
  text: string;
  reason: 'tooLong' | 'lineTooLong' | 'control';
}

export interface DictionaryImportPlan {
  terms: string[];
  /** The dictionary or an earlier line holds them, in any case. */
  duplicates: string[];
  invalid: InvalidDictionaryEntry[];
  /** How many new terms found no room. */
  overLimit: number;
}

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

/** A field in double quotes may hold commas, as a spreadsheet writes it. */
const FIELD = /(?:\s*"((?:""|[^"])*)"?)?([^,]*)(?:,|$)/g;

const splitCsvLine = (line: string): string[] =>
  [...line.matchAll(FIELD)].map(([, quoted = '', rest]) => quoted.replaceAll('""', '"') + rest);

/** What an import of pasted text or a file would add, and why it would leave the rest out. */
export function planDictionaryImport(
  text: string,
  existingWords: readonly unknown[] = [],
): DictionaryImportPlan {
  const plan: DictionaryImportPlan = { terms: [], duplicates: [], invalid: [], overLimit: 0 };
  const seen = new Set(
    existingWords.flatMap((word) => (typeof word === 'string' ? word.trim().toLowerCase() : [])),
  );
  const refuse = (line: number, refused: string, reason: InvalidDictionaryEntry['reason']) =>
    plan.invalid.push({ line, text: refused.slice(0, EXCERPT_LENGTH), reason });
  const take = (term: string, line: number) => {
    if (controlCharacter.test(term)) return refuse(line, term.replace(/\p{Cc}/gu, ' '), 'control');
    if (term.length > DICTIONARY_TERM_MAX_LENGTH) return refuse(line, term, 'tooLong');
    if (seen.has(term.toLowerCase())) return plan.duplicates.push(term);
    seen.add(term.toLowerCase());
    return plan.terms.length < DICTIONARY_IMPORT_MAX_TERMS ? plan.terms.push(term) : plan.overLimit++;
  };
  for (const [index, line] of text
    .replace(/^\uFEFF/, '')
    .split(/\r\n?|\n/)
    .entries()) {
    if (line.trim() === '') continue;
    if (line.length > DICTIONARY_IMPORT_MAX_LINE_LENGTH) refuse(index + 1, line, 'lineTooLong');
    else for (const field of splitCsvLine(line)) if (field.trim()) take(field.trim(), index + 1);
  }
  return plan;
}

/** One term a line, as an import reads it back. */
export function formatDictionaryExport(words: unknown): { text: string; count: number } {
  const lines = (Array.isArray(words) ? words : [])
    .filter((word): word is string => typeof word === 'string' && word.trim() !== '' && !/[\r\n]/.test(word))
    .map((term) => (/[",]/.test(term) ? `"${term.replaceAll('"', '""')}"` : term));
  return { text: lines.map((line) => `${line}\n`).join(''), count: lines.length };
}
