import { readFile } from 'node:fs/promises';
import type { InsightsDigest } from '../../shared/bridge/home.ts';
import { groupBy } from '../../shared/groupBy.ts';
import { soundex } from './names.ts';
import { lowerCaseCount, type WordSightings } from './wordCandidates.ts';

/** The sets hold words in lower case. */
interface KnownWords {
  dictionary: ReadonlySet<string>;
  names: ReadonlySet<string>;
  system: ReadonlySet<string>;
  /** The user's own names and those of organisations, which are worth hearing right. */
  targets: readonly string[];
}

type Candidate = InsightsDigest['newWords'][number] & { key: string };

/** A transcriber knows the words in these. Without them there are only more candidates. */
const SYSTEM_WORD_LISTS = ['/usr/share/dict/words', '/usr/share/dict/propernames'];
const MIN_WORD_MENTIONS = 3;
const MIN_CAPITAL_RATIO = 0.9;
const MAX_NEW_WORDS = 8;
const MIN_MISHEARD = 5;
const MAX_CORRECTIONS = 2;

export async function loadSystemWords(lists = SYSTEM_WORD_LISTS): Promise<Set<string>> {
  const texts = await Promise.all(lists.map((path) => readFile(path, 'utf8').catch(() => '')));
  return new Set(texts.join('\n').toLowerCase().match(/\S+/g));
}

/** Words that keep coming up with a capital, in the order in which they were first seen. */
function frequentCandidates(notes: readonly WordSightings[]): Candidate[] {
  const candidates = new Map<string, Candidate>();
  for (const { capital } of notes) {
    for (const { key, word, count } of capital) {
      const total = candidates.get(key) ?? { key, word, count: 0, notes: 0 };
      total.count += count;
      total.notes += 1;
      candidates.set(key, total);
    }
  }
  return [...candidates.values()].filter(({ count }) => count >= MIN_WORD_MENTIONS);
}

export function chooseWordsToTeach(
  notes: readonly WordSightings[],
  { dictionary, names, system, targets }: KnownWords,
): Pick<InsightsDigest, 'newWords' | 'corrections'> {
  // Asked last and of as few words as possible: it looks into every note
  const isProperNoun = ({ key, count }: Candidate) => {
    let sightings = count;
    return notes.every((note) => {
      sightings += lowerCaseCount(note, key);
      return count / sightings >= MIN_CAPITAL_RATIO;
    });
  };
  const unknown = frequentCandidates(notes).filter(({ key }) => !names.has(key));

  const bySound = groupBy(
    unknown.filter(({ count }) => count >= MIN_MISHEARD),
    ({ key }) => soundex(key),
  );
  const corrections = [...new Set(targets)]
    .filter((name) => soundex(name) && !dictionary.has(name.toLowerCase()))
    .flatMap((name) =>
      (bySound.get(soundex(name)) ?? [])
        .filter((candidate) => candidate.key !== name.toLowerCase() && isProperNoun(candidate))
        .map(({ word, count }) => ({ heard: word, name, count })),
    )
    .sort((a, b) => b.count - a.count);

  const ranked = unknown
    .filter(({ key }) => !dictionary.has(key) && !system.has(key) && !system.has(key.replace(/s$/, '')))
    .sort((a, b) => b.notes - a.notes || b.count - a.count || a.word.localeCompare(b.word));
  const best: Candidate[] = [];
  for (const candidate of ranked) {
    if (isProperNoun(candidate) && best.push(candidate) === MAX_NEW_WORDS) break;
  }
  return {
    newWords: best
      .filter(({ word }) => !corrections.some(({ heard }) => heard === word))
      .map(({ key: _key, ...word }) => word),
    corrections: corrections.slice(0, MAX_CORRECTIONS),
  };
}
