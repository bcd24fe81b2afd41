import {
  type DictionaryImportPlan,
  formatDictionaryExport,
  planDictionaryImport,
} from '../../shared/storage/dictionaryImport.ts';

export const IMPORT_REASON_KEYS = {
  tooLong: 'dictionary.importReasonTooLong',
  lineTooLong: 'dictionary.importReasonLineTooLong',
  control: 'dictionary.importReasonControl',
} as const;

const plain = (word: string) => word.trim().toLowerCase();

/** The assistant's name has a row of its own. */
export const ownWords = (dictionary: readonly string[], agentName: string): string[] =>
  dictionary.filter((word) => plain(word) !== plain(agentName));

export function wordsMatching(words: readonly string[], typed: string): readonly string[] {
  const wanted = plain(typed);
  return wanted ? words.filter((word) => word.toLowerCase().includes(wanted)) : words;
}

/** An edit is judged as one imported term: the service would drop a bad one and still remove the word it replaces. */
export function planWordEdit(
  dictionary: readonly string[],
  word: string,
  edited: string,
): DictionaryImportPlan {
  const others = dictionary.filter((other) => other !== word);
  return planDictionaryImport(edited === word ? '' : formatDictionaryExport([edited]).text, others);
}
