import { clamp } from '../shared/clamp.ts';
import type { CliCommand } from '../shared/cli/cliRoutes.ts';
import { type Fields, fieldsOf, recordsOf, textOf } from '../shared/looseJson.ts';
import { formatTimecode } from '../shared/meetings/transcript/timeline.ts';

/** About an hour of talk. Most assistants refuse an answer of twice that. */
const PART_CHARS = 50_000;

/** `transcripts_get` reads what was said. */
const withoutTranscript = ({ transcript, ...note }: Fields): Fields => ({
  ...note,
  has_transcript: Boolean(transcript),
});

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
  'notes get': withoutTranscript,
  'notes create': withoutTranscript,
  'notes update': withoutTranscript,
  'transcripts get': inLines,
};

/** What an assistant asks for in full comes without what it can't use, and in parts that it can take. */
export const readForTools = (command: CliCommand, answer: unknown, values: Fields): unknown =>
  IN_FULL[command]?.(fieldsOf(answer), values) ?? answer;
