import type { TranscriptFormat } from '../../../shared/bridge/imports.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { meetingStartEpochMs } from '../../../shared/meetings/view/meetingTimes.ts';
import type { NoteTab } from '../../../shared/meetings/view/noteTabs.ts';
import { withoutMentionLinks } from '../../../shared/notes/mentionMarkdown.ts';
import { formatDictionaryExport } from '../../../shared/storage/dictionaryImport.ts';
import { parseTranscript, type SpeakerNames } from '../../../shared/transcripts/transcriptEntries.ts';
import {
  formatJson,
  formatMd,
  formatSrt,
  formatTxt,
  headOfMd,
  headOfTxt,
} from '../../../shared/transcripts/transcriptFormatter.ts';
import type { Translate } from '../../../shared/translate.ts';
import { shownNameOf } from '../../storage/notes/shownName.ts';

export interface ExportFile {
  title: string;
  extension: TranscriptFormat;
  text: string;
}

const FORMATTERS = { txt: formatTxt, srt: formatSrt, json: formatJson, md: formatMd } satisfies Record<
  TranscriptFormat,
  unknown
>;

/** Who begins a note with a heading has its name twice, as the file begins with that. */
const withoutHeading = (text: string, title: string): string =>
  text.replace(/^#+ +(.*)\n*/, (line, heading) => (heading.trim() === title ? '' : line));

/** Holds the text that its page shows. */
export async function noteFile(
  note: NoteItem,
  format: unknown,
  shown: NoteTab,
  translate: Translate,
  audioOrigin: number | null,
): Promise<ExportFile> {
  const { content, enhanced_content: summary } = note;
  const spokenAt = meetingStartEpochMs(parseTranscript(note.transcript), audioOrigin);
  const title = shownNameOf(note);
  const named = { ...note, title };
  const text = withoutHeading(withoutMentionLinks((shown !== 'notes' && summary) || content), title);
  if (format !== 'txt')
    return { title, extension: 'md', text: [...headOfMd(named, translate, spokenAt), text].join('\n') };
  const { markdownToText } = await import('./markdownToText.ts');
  const lines = [...headOfTxt(named, translate, spokenAt), await markdownToText(text)];
  return { title, extension: 'txt', text: lines.join('\n') };
}

export function transcriptFile(
  note: NoteItem,
  format: TranscriptFormat,
  names: SpeakerNames,
  translate: Translate,
  audioOrigin: number | null,
): ExportFile {
  const segments = parseTranscript(note.transcript);
  if (segments.length === 0) throw new Error(translate('exportedFile.noTranscript'));
  const extension = Object.hasOwn(FORMATTERS, format) ? format : 'txt';
  const title = shownNameOf(note);
  const text = FORMATTERS[extension]({ ...note, title }, segments, names, translate, audioOrigin);
  return { title, extension, text };
}

export const dictionaryFile = (words: unknown): ExportFile & { count: number } => ({
  title: 'dictionary',
  extension: 'txt',
  ...formatDictionaryExport(words),
});
