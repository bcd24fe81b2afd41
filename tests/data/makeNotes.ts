import type { ImportedNotes } from '../../src/service/storage/notes/importedNotes.ts';

const SYLLABLES = [
  'ba',
  'do',
  'fi',
  'ku',
  'la',
  'me',
  'no',
  'pi',
  'ra',
  'se',
  'ti',
  'vo',
  'zu',
  'an',
  'el',
  'or',
];
const WORDS = Array.from({ length: SYLLABLES.length ** 3 }, (_, number) =>
  [number >> 8, number >> 4, number].map((part) => SYLLABLES[part & 15]).join(''),
);
const THREE_YEARS = 3 * 365 * 86_400_000;

/** The same row of numbers from 0 to 1 every time. */
function numbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return state / 2 ** 31;
  };
}

/** Fills a database with what years of use leave there: every fifth note is a meeting with a transcript. */
export function makeNotes(imports: Pick<ImportedNotes, 'importNotes'>, count = 10_000, length = 2_000): void {
  const random = numbers(count);
  /** A few words are common and most are rare, as in speech. */
  const text = (size: number): string => {
    let words = '';
    while (words.length < size) words += `${WORDS[Math.floor(WORDS.length ** random())]} `;
    return words.slice(0, size).trim();
  };
  const now = Date.now();
  const rows = Array.from({ length: count }, (_, number) => ({
    clientNoteId: `made-${number}`,
    title: text(30),
    content: text(length),
    sourceFile: null,
    transcript:
      number % 5 === 0 ? JSON.stringify([{ text: text(length * 10), source: 'mic', timestamp: 0 }]) : null,
    participants: null,
    createdAt: new Date(now - random() * THREE_YEARS).toISOString().slice(0, 19).replace('T', ' '),
  }));
  const isMeeting = (row: (typeof rows)[number]) => row.transcript !== null;
  imports.importNotes(rows.filter(isMeeting), { noteType: 'meeting', folderName: 'Old meetings' });
  imports.importNotes(
    rows.filter((row) => !isMeeting(row)),
    { noteType: 'personal', folderName: 'Old notes' },
  );
}
