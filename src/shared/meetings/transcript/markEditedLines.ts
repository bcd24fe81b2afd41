import { isText, parseJson, recordsOf } from '../../looseJson.ts';

const linesOf = (transcript: string | null) =>
  recordsOf(parseJson(transcript ?? '')).filter(({ text }) => isText(text));

/** Marks the lines whose words are new in a transcript that the user has changed. */
export function markEditedLines(before: string | null, after: string): string {
  const known = new Set(linesOf(before).map(({ text }) => text));
  const lines = linesOf(after);
  if (lines.every(({ text }) => known.has(text))) return after;
  return JSON.stringify(lines.map((line) => (known.has(line.text) ? line : { ...line, textEdited: true })));
}
