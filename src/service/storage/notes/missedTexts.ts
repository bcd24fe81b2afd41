import type { NoteItem, NoteText } from '../../../shared/bridge/noteRecords.ts';
import { parseJson, recordsOf, textOf } from '../../../shared/looseJson.ts';
import { isAppOwnedTitle, placeholderTitles } from '../../../shared/notes/autoNoteTitle.ts';
import { translate } from '../../core/i18nMain.ts';

/**
 * Who may replace a text without a copy of the old one: the user's own keys, a recording in its own transcript, and the
 * work on a meeting after it, as far as the user has not changed the lines. Whoever is none of these leaves a copy.
 */
export type NoteWriter = 'typing' | 'recording' | 'meeting';

export type NoteTexts = { [Name in NoteText]?: string | null };

/** All but its title. */
export const BODY_TEXTS = ['content', 'enhanced_content', 'transcript'] as const;
export const NOTE_TEXTS = ['title', ...BODY_TEXTS] as const;

const linesOf = (text: string): string[] =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);

/** Longer by whole words: "40" does not go on in "400". */
const goesOn = (line: string, longer: string): boolean =>
  longer.startsWith(line) && /^[^\p{L}\p{N}]?(\s|$)/u.test(longer.slice(line.length));

/** Whether a text only grew: all its lines are still there, in their order. */
export function stillStands(before: string, after: string): boolean {
  const lines = linesOf(after);
  let at = 0;
  return linesOf(before).every((line) => {
    while (at < lines.length && !goesOn(line, lines[at] ?? '')) at++;
    return at++ < lines.length;
  });
}

interface SpokenLine {
  text: string;
  name: string;
  isEdited: boolean;
}

const inOneLine = (text: string) => text.replace(/\s+/g, ' ').trim();

/** Older notes hold plain text, which only the user can have written. */
function spokenLinesOf(transcript: string): SpokenLine[] {
  const lines = parseJson(transcript);
  if (!Array.isArray(lines)) return [{ text: inOneLine(transcript), name: '', isEdited: true }];
  return recordsOf(lines).map(({ text, speakerName, speakerIsPlaceholder, textEdited }) => ({
    text: inOneLine(textOf(text)),
    name: speakerIsPlaceholder === true ? '' : textOf(speakerName),
    isEdited: textEdited === true,
  }));
}

/** The work after a meeting writes all lines anew, with other voices and ends, but for the words that the user changed. */
function isTranscriptMissed(before: string, after: string, writer?: NoteWriter): boolean {
  const lines = spokenLinesOf(after);
  const known = new Set(lines.flatMap(({ text, name }) => [text, `${name}\n${text}`]));
  const words = lines.map(({ text }) => text).join(' ');
  return spokenLinesOf(before).some(({ text, name, isEdited }) =>
    writer === 'meeting' || !name
      ? (isEdited || writer !== 'meeting') && !known.has(text) && !words.includes(text)
      : !known.has(`${name}\n${text}`),
  );
}

const LONG_TEXT = 200;

const PAGE = 1000;

/** What a change has taken out, from its first letter to its last. */
function changedIn(before: string, after: string): string {
  const most = Math.min(before.length, after.length);
  let start = 0;
  while (start < most && before[start] === after[start]) start++;
  let end = 0;
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  return before.slice(start, before.length - end);
}

/** Without Markdown's marks: a list that becomes a numbered one loses nothing. */
const withoutMarks = (text: string): string => text.replace(/[^\p{L}\p{N}]+/gu, ' ').trim();
const SENTENCE_ENDS = /[\n.,:;!?。，、؟،]+/;

/** Letters of sentences that stand nowhere in a text. */
function lostIn(text: string, passage: string): number {
  const words = withoutMarks(text);
  const left = passage.split(SENTENCE_ENDS).filter((sentence) => words.includes(withoutMarks(sentence)));
  return passage.length - left.join('').length;
}

/**
 * Hardly anybody deletes or pastes over a long text with one key and means it: all was marked, by a slip perhaps. So may a
 * page have been.
 */
function isSweptAway(before: string, after: string): boolean {
  const changed = changedIn(before, after);
  if (changed.length >= PAGE && lostIn(after, changed) >= PAGE) return true;
  const least = before.length / 10;
  if (before.length < LONG_TEXT || (after.length >= least && before.length - changed.length >= least))
    return false;
  return before.length - lostIn(after, before) < least;
}

/** Those texts of a note that a change takes away from its user. Who types another name has seen the old one. */
export function missedTexts(before: NoteItem, changes: NoteTexts, writer?: NoteWriter): NoteText[] {
  if (writer === 'recording') return [];
  const missed = NOTE_TEXTS.filter((text) => {
    const [old, next] = [before[text] ?? '', changes[text]];
    if (next === undefined || old.trim() === '' || old === next) return false;
    if (writer === 'typing') return text !== 'transcript' && isSweptAway(old, next ?? '');
    if (text === 'transcript') return isTranscriptMissed(old, next ?? '', writer);
    if (text === 'title')
      return next?.trim() !== old.trim() && !isAppOwnedTitle(before, placeholderTitles(translate));
    return !stillStands(old, next ?? '');
  });
  return !writer || missed.some((text) => text !== 'title') ? missed : [];
}
