const PARAGRAPHS = [
  'new paragraph|neuer absatz|nouveau paragraphe|nuevo párrafo|punto y aparte|nuovo paragrafo|novo parágrafo',
  'новый абзац|فقرة جديدة|新しい段落|新段落',
].join('|');
const LINES = [
  'new ?line|next line|neue zeile|nächste zeile|nouvelle ligne|à la ligne|nueva línea|nuova riga|a capo',
  'nova linha|новая строка|с новой строки|سطر جديد|改行|换行|換行',
].join('|');
const BETWEEN = '[\\s\\p{P}]*';
const BREAK = `(?:(${PARAGRAPHS})|${LINES})(?![\\p{L}\\p{M}])${BETWEEN}`;
const FIRST = new RegExp(`^${BETWEEN}${BREAK}`, 'iu');
const LAST = new RegExp(`(?<![\\p{L}\\p{M}])${BREAK}$`, 'iu');
/** Where a clean-up has kept these words, they were no break: "New line managers" has become "The new line managers". */
const STILL_FIRST = new RegExp(`^(?:\\S+\\s+){0,2}${BETWEEN}${BREAK}`, 'iu');
const STILL_LAST = new RegExp(`(?<![\\p{L}\\p{M}])${BREAK}(?:\\S+\\s*){0,2}$`, 'iu');

const ALONE = new RegExp(`^${BETWEEN}${BREAK}$`, 'iu');

const breakOf = (found: RegExpExecArray) => (found[1] ? '\n\n' : '\n');

/** The break that is all that was said, which no model needs to see. */
export function loneBreak(spoken: string): string | null {
  const found = ALONE.exec(spoken);
  return found && breakOf(found);
}

/**
 * Begins and ends a clean-up with the breaks that were spoken there. Models and their servers leave off what stands
 * around a text, and who dictates a letter by its paragraphs says them nowhere else.
 */
export function withSpokenBreaks(spoken: string, cleaned: string): string {
  const first = STILL_FIRST.test(cleaned) ? null : FIRST.exec(spoken);
  const last = STILL_LAST.test(cleaned) ? null : LAST.exec(spoken);
  return `${first ? breakOf(first) : ''}${cleaned.trim()}${last ? breakOf(last) : ''}`;
}
