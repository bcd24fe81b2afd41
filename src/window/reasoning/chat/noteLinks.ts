import { fieldsOf, parseJson, textOf } from '../../../shared/looseJson.ts';
import type { NoteMention, ToolCall } from './chatRecords.ts';

const NOTE_TOOL_NAMES: ReadonlySet<string> = new Set(['create_note', 'update_note', 'get_note']);
const MAX_SEARCH_NOTE_LINKS = 5;
const NAMES_ITS_NOTE = /^(?:Created|Updated|Retrieved) note: "(.*)"$/s;

/** The notes that the tools of one answer have touched or found, each once. Stored calls may hold anything. */
export function collectNoteLinks(toolCalls: readonly ToolCall[], fallbackTitle: string): NoteMention[] {
  const links = new Map<number, NoteMention>();
  let found = 0;
  function link(mention: unknown, { otherwise = '', wanted = '' } = {}): boolean {
    const fields = fieldsOf(mention);
    const id = Number(fields.id);
    if (!Number.isSafeInteger(id) || id <= 0) return false;
    const title = typeof fields.title === 'string' ? fields.title.trim() : '';
    const before = links.get(id);
    const query = wanted || before?.query;
    // It may have been renamed since it was found
    links.set(id, {
      id,
      title: title || otherwise || before?.title || fallbackTitle,
      ...(query && { query }),
    });
    return !before;
  }
  for (const { name, status, metadata, result = '', arguments: given } of toolCalls) {
    if (status !== 'completed') continue;
    if (NOTE_TOOL_NAMES.has(name)) link(metadata, { otherwise: result.trim().replace(NAMES_ITS_NOTE, '$1') });
    if (name !== 'search_notes' || !Array.isArray(metadata)) continue;
    const wanted = textOf(fieldsOf(parseJson(given)).query).trim();
    for (const mention of metadata) if (found < MAX_SEARCH_NOTE_LINKS && link(mention, { wanted })) found++;
  }
  return [...links.values()];
}
