import type { CliCommand } from '../shared/cli/cliRoutes.ts';
import { type Fields, recordsOf, textOf } from '../shared/looseJson.ts';
import { parseTranscript } from '../shared/transcripts/transcriptEntries.ts';

const PASSAGE_CHARS = 200;

/** A short part of the text, from shortly before the first of the words that were looked for. */
function passageOf(text: string, words = ''): string {
  const line = text.replace(/\s+/g, ' ').trim();
  const lowered = line.toLowerCase();
  const found = (words.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [])
    .map((word) => lowered.indexOf(word))
    .filter((at) => at !== -1);
  const around = found.length > 0 ? Math.min(...found) - PASSAGE_CHARS / 4 : 0;
  const from = around > 0 ? line.indexOf(' ', around) + 1 : 0;
  const end = from + PASSAGE_CHARS;
  return `${from > 0 ? '…' : ''}${line.slice(from, end)}${end < line.length ? '…' : ''}`;
}

function noteInList(note: Fields, words?: string): Fields {
  const { id, name: title, note_type, folder_id, created_at, updated_at, labels } = note;
  const written = textOf(note.enhanced_content) || textOf(note.content);
  const spoken = () => parseTranscript(note.transcript).map(({ text }) => textOf(text));
  return {
    ...{ id, title, note_type, folder_id, created_at, updated_at },
    labels: recordsOf(labels).map(({ name }) => name),
    passage: textOf(note.passage) || passageOf(written || spoken().join(' '), words),
  };
}

function dictationInList({ id, timestamp, status, text }: Fields): Fields {
  return { id, timestamp, status, passage: passageOf(textOf(text)) };
}

const folderInList = ({ id, name, shared_space_id }: Fields): Fields => ({
  id,
  name,
  ...(shared_space_id ? { shared: true } : {}),
});

const IN_LISTS: Partial<Record<CliCommand, (entry: Fields, values: Fields) => Fields>> = {
  'notes list': (note) => noteInList(note),
  'notes search': (note, { q }) => noteInList(note, textOf(q)),
  'folders list': folderInList,
  'labels list': ({ id, name, description }) => ({ id, name, ...(description ? { description } : {}) }),
  'transcriptions list': dictationInList,
  'transcriptions search': dictationInList,
};

/** An assistant reads every character that it is sent, so a list names what there is, and it asks for one in full. */
export function listForTools(command: CliCommand, answer: unknown, values: Fields): unknown {
  const shorten = IN_LISTS[command];
  return shorten ? recordsOf(answer).map((entry) => shorten(entry, values)) : answer;
}
