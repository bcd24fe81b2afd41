import { clamp } from '../shared/clamp.ts';
import type { CliCommand } from '../shared/cli/cliRoutes.ts';
import { type Fields, fieldsOf, recordsOf, textOf } from '../shared/looseJson.ts';
import { formatTimecode } from '../shared/meetings/transcript/timeline.ts';

/** About an hour of talk. Most assistants refuse an answer of twice that. */
const PART_CHARS = 50_000;

/** A text and its summary, side by side. `transcripts_get` reads what was said. */
function inParts({ transcript, ...note }: Fields, { part }: Fields): Fields {
  const [length, answer] = [PART_CHARS / 2, { ...note, has_transcript: Boolean(transcript) }];
  const texts = { content: textOf(note.content), enhanced_content: textOf(note.enhanced_content) };
  const parts = Math.ceil(Math.max(...Object.values(texts).map((text) => text.length)) / length);
  if (parts <= 1) return answer;
  const shown = clamp(Number(part) || 1, 1, parts);
  const cut = Object.entries(texts).map(([name, text]) => [
    name,
    text.slice((shown - 1) * length, shown * length),
  ]);
  return { ...answer, part: shown, parts, ...Object.fromEntries(cut) };
}

/** Whoever has just written the texts knows them. */
const withoutTexts = ({ transcript, content, enhanced_content, ...note }: Fields): Fields => note;

/** One line a turn, cut between two of them. */
function inLines({ segments, ...document }: Fields, { part }: Fields): Fields {
  const names = new Map(
    recordsOf(document.speakers).map(({ id, name, you }) => [id, textOf(name) || (you ? 'You' : textOf(id))]),
  );
  const parts = [''];
  let speaker: unknown;
  for (const segment of recordsOf(segments)) {
    const isSame = segment.speaker === speaker && parts.at(-1) !== '';
    speaker = segment.speaker;
    const name = names.get(speaker) ?? 'Unknown';
    const text = isSame
      ? ` ${textOf(segment.text)}`
      : `\n${name} [${formatTimecode(Number(segment.start))}]: ${textOf(segment.text)}`;
    if (!isSame && `${parts.at(-1)}${text}`.length > PART_CHARS) parts.push('');
    parts[parts.length - 1] += text;
  }
  const shown = clamp(Number(part) || 1, 1, parts.length);
  return { ...document, part: shown, parts: parts.length, lines: parts[shown - 1]?.trim() };
}

const IN_FULL: Partial<Record<CliCommand, (answer: Fields, values: Fields) => Fields>> = {
  'notes get': inParts,
  'notes create': withoutTexts,
  'notes update': withoutTexts,
  'transcripts get': inLines,
};

/** As much of a list as an assistant takes, and what else there is. */
export function listInParts(entries: readonly unknown[], limit: unknown): string[] {
  const shown: string[] = [];
  let length = 0;
  for (const text of entries.map((entry) => JSON.stringify(entry))) {
    length += text.length + 1;
    if (length > PART_CHARS) break;
    shown.push(text);
  }
  const left = entries.length - shown.length;
  const answer = `[${shown.join()}]`;
  if (left > 0) return [answer, `${left} more don't fit in here. Search for them.`];
  return entries.length === limit ? [answer, 'A higher limit may show more.'] : [answer];
}

/** What an assistant asks for in full comes without what it can't use, and in parts that it can take. */
export const readForTools = (command: CliCommand, answer: unknown, values: Fields): unknown =>
  IN_FULL[command]?.(fieldsOf(answer), values) ?? answer;
