/*
 * Builds rows of invented notes and hands them to the importer in two batches, meetings first and
 * personal notes second, each with its own note type and folder.
 */
import type { ImportedNotes } from '../../src/service/storage/notes/importedNotes.ts';
import { madeText, numbers } from './madeText.ts';

const THREE_YEARS = 3 * 365 * 86_400_000;

/** Fills a database with what years of use leave there: every fifth note is a meeting with a transcript. */
export function makeNotes(imports: Pick<ImportedNotes, 'importNotes'>, count = 10_000, length = 2_000): void {
  const random = numbers(count);
  const text = (size: number) => madeText(random, size);
  const now = Date.now();
  // With the defaults, numbers 0, 5, 10 and so on give 2,000 meetings, whose transcript text is
  // asked for at 20,000, ten times the content.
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
  // Both filters ask this one question, so every row lands in exactly one batch.
  const isMeeting = (row: (typeof rows)[number]) => row.transcript !== null;
  imports.importNotes(rows.filter(isMeeting), { noteType: 'meeting', folderName: 'Old meetings' });
  imports.importNotes(
    rows.filter((row) => !isMeeting(row)),
    { noteType: 'personal', folderName: 'Old notes' },
  );
}
