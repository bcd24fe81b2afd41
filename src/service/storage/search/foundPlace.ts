import type { FoundPlace, NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { isYouSegment } from '../../../shared/meetings/transcript/transcriptTurns.ts';
import { readNumberedLetters } from '../../../shared/notes/numberedLetters.ts';
import { findText } from '../../../shared/search/findText.ts';
import { foldLetters } from '../../../shared/search/letters.ts';
import { buildParticipants } from '../../../shared/transcripts/buildParticipants.ts';
import {
  parseTranscript,
  type SpeakerNames,
  type StoredSegment,
  speakerNamer,
} from '../../../shared/transcripts/transcriptEntries.ts';
import { isUnspaced } from '../../../shared/unspaced.ts';
import { translate } from '../../core/i18nMain.ts';

interface Place extends Omit<FoundPlace, 'of'> {
  /** How much of the query stands there. */
  worth: number;
}

/** So much of a passage stands before the words. */
const LEAD = 1 / 5;
const ENDS_IN_WORD = /[\p{L}\p{N}]$/u;

/** Begins with a line, else with a word. */
function cutOut(text: string, from: number, index: number, length: number): string {
  const before = text.slice(Math.max(0, from), index);
  const start =
    from <= 0 ? 0 : from + 1 + (before.includes('\n') ? before.indexOf('\n') : before.search(/\s/));
  const end = start + length;
  return `${start > 0 ? '… ' : ''}${text.slice(start, end).trim()}${end < text.length ? ' …' : ''}`;
}

/** What a list shows of a text. */
export const LINE_LENGTH = 160;

/** Where the most of the words stand near each other. */
export function densestPlace(text: string, query: string, length: number): Place | null {
  const found = findText([text], query).map(({ index, length: size }) => {
    const word = foldLetters(text.slice(index, index + size));
    const isPart =
      ENDS_IN_WORD.test(text.slice(Math.max(0, index - 2), index)) &&
      !isUnspaced(text.slice(index - 1, index + 1));
    return { index, word, worth: isPart ? word.length / 2 : word.length };
  });
  const reach = length * (1 - LEAD);
  let best = { match: -1, index: 0, worth: 0 };
  for (const [match, { index }] of found.entries()) {
    const worths = new Map<string, number>();
    for (let next = match; next < found.length; next++) {
      const one = found[next];
      if (!one || one.index - index > reach) break;
      worths.set(one.word, Math.max(worths.get(one.word) ?? 0, one.worth));
    }
    const worth = [...worths.values()].reduce((sum, one) => sum + one, 0);
    if (worth > best.worth) best = { match, index, worth };
  }
  if (best.match < 0) return null;
  const { match, index, worth } = best;
  return { match, worth, text: cutOut(text, index - Math.round(length * LEAD), index, length) };
}

type NameOf = (line: StoredSegment) => string | null | undefined;

/**
 * For a language model, which would take an answer without a speaker for the words of whoever spoke before. Unnamed voices
 * are called as on the note's page.
 */
function speakerOf(names: SpeakerNames): NameOf {
  const nameOf = speakerNamer(names, translate);
  return (line) => (isYouSegment(line) ? 'You' : nameOf(line));
}

/** With those who speak, where they are asked for. */
export const spokenText = (transcript: string | null, nameOf?: NameOf): string =>
  parseTranscript(transcript)
    .map((entry) => {
      const name = nameOf?.(entry);
      return name ? `${name}: ${entry.text}` : entry.text;
    })
    .join('\n');

/** The first words of a speaker who is called so, else the name of somebody who was there. */
export function firstWordsOf(query: string, { title, transcript, participants }: NoteItem): string | null {
  if (findText([title], query).length > 0) return null;
  const isMeant = new Map<string, boolean>();
  for (const { speakerName: name, text } of parseTranscript(transcript)) {
    if (!name || !text) continue;
    if (!isMeant.has(name)) isMeant.set(name, findText([name], query).length > 0);
    if (isMeant.get(name)) return `${name}: ${text}`;
  }
  const names = buildParticipants(participants).flatMap(({ name, email }) => name ?? email ?? []);
  return names.find((name) => findText([name], query).length > 0) ?? null;
}

/** The passage of a note that holds the most of what was looked for. Null where only its title holds it. */
export function findPlace(
  note: NoteItem,
  query: string,
  length: number,
  names?: SpeakerNames,
): FoundPlace | null {
  const wanted = foldLetters(query.trim());
  const wholeWorth = wanted.length;
  // Who types a title wants the note, and no place that holds a word or two of it
  const title = foldLetters(note.title ?? '');
  const isTitle = wanted.split(/[^\p{L}\p{N}]+/u).every((word) => title.includes(word));
  const least = isTitle ? wholeWorth : 0;
  let best: (Place & Pick<FoundPlace, 'of'>) | null = null;
  for (const of of ['enhanced_content', 'content', 'transcript'] as const) {
    const stored = note[of];
    if (!stored || (best && best.worth >= wholeWorth)) continue;
    const place = densestPlace(
      of === 'transcript' ? spokenText(stored, names && speakerOf(names)) : readNumberedLetters(stored),
      query,
      length,
    );
    if (place && place.worth >= least && place.worth > (best?.worth ?? 0)) best = { ...place, of };
  }
  return best && { of: best.of, text: best.text, match: best.match };
}
