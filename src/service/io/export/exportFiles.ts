import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { formatDictionaryExport } from '../../../shared/storage/dictionaryImport.ts';
import { parseTranscript, type SpeakerNames } from '../../../shared/transcripts/transcriptEntries.ts';
import {
  formatJson,
  formatMd,
  formatSrt,
  formatTxt,
} from '../../../shared/transcripts/transcriptFormatter.ts';
import type { Translate } from '../../../shared/translate.ts';

type Extension = 'txt' | 'srt' | 'json' | 'md';

export interface ExportFile {
  title: string;
  extension: Extension;
  text: string;
}

const FORMATTERS = { txt: formatTxt, srt: formatSrt, json: formatJson, md: formatMd };

export async function noteFile(note: NoteItem, format: unknown): Promise<ExportFile> {
  const { title, content, enhanced_content: summary } = note;
  if (format !== 'txt') return { title, extension: 'md', text: summary || content };
  const { markdownToText } = await import('./markdownToText.ts');
  return { title, extension: 'txt', text: await markdownToText(content) };
}

export function transcriptFile(
  note: NoteItem,
  format: Extension,
  names: SpeakerNames,
  translate: Translate,
): ExportFile {
  const segments = parseTranscript(note.transcript);
  if (segments.length === 0) throw new Error(translate('exportedFile.noTranscript'));
  const extension = Object.hasOwn(FORMATTERS, format) ? format : 'txt';
  return { title: note.title, extension, text: FORMATTERS[extension](note, segments, names, translate) };
}

export const dictionaryFile = (words: unknown): ExportFile & { count: number } => ({
  title: 'dictionary',
  extension: 'txt',
  ...formatDictionaryExport(words),
});
