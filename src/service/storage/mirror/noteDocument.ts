import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { withoutMentionLinks } from '../../../shared/notes/mentionMarkdown.ts';
import { translate } from '../../core/i18nMain.ts';

const ESCAPES: Readonly<Record<string, string>> = {
  '\\': '\\\\',
  '"': '\\"',
  '\n': '\\n',
  '\r': '\\r',
  '\t': '\\t',
};

/** One line of YAML, whatever the value holds. */
function yamlText(value: string): string {
  if (value !== '' && !/[:#{}[\],&*?|>!%@`\n\r\t"']/.test(value)) return value;
  return `"${value.replace(/[\\"\n\r\t]/g, (character) => ESCAPES[character] ?? character)}"`;
}

/** Each under its heading, where there are both. */
function textsOf({ content, enhanced_content: summary }: NoteItem): string {
  const [own, written] = [content, summary ?? ''].map(withoutMentionLinks);
  if (!own?.trim() || !written?.trim()) return written || own || '';
  const under = (heading: string, text: string) => `# ${translate(heading)}\n\n${text.trim()}\n`;
  return [under('notes.editor.summaryTab', written), under('notes.editor.notes', own)].join('\n');
}

/** A note as a file that other programs read: its facts in front, then its text in Markdown. */
export function noteDocument(note: NoteItem, folderName: string): string {
  const now = new Date().toISOString();
  return [
    '---',
    `id: ${note.id}`,
    `title: ${yamlText(note.title)}`,
    `type: ${note.note_type || 'personal'}`,
    `folder: ${yamlText(folderName)}`,
    `created: ${note.created_at || now}`,
    `updated: ${note.updated_at || now}`,
    '---',
    '',
    textsOf(note),
  ].join('\n');
}

const SLUG_LENGTH = 60;

/** The title as a part of a file name. The last letter may have been cut in half. */
export const slugOf = (title: string): string =>
  (title || 'Untitled')
    .replace(/[/\\?%*:|<>"]/g, '-')
    .trim()
    .replace(/\s+/g, '-')
    // A terminal would obey some of them, and others turn the name around
    .replace(/\p{Cc}|\p{Bidi_Control}/gu, '')
    .toLowerCase()
    .slice(0, SLUG_LENGTH)
    .replace(/[\uD800-\uDBFF]$/, '');
