/*
 * Turns label suggestions into the items that a review shows, each with its people, a preview and
 * the first turns of talk. Transcript work goes through the note cache, while people and the
 * choice of preview are worked out from the row each time. A note suggested for several labels
 * gives one item for each.
 */
import type { LabelReviewItem } from '../../../shared/bridge/labelRecords.ts';
import { isRecord, listOf, parseJson, textOf } from '../../../shared/looseJson.ts';
import { isYouSegment } from '../../../shared/meetings/transcript/transcriptTurns.ts';
import { mapInTurns } from '../../core/inTurns.ts';
import type { LabelSuggestionRow } from '../../storage/labels/labelLinks.ts';
import type { NoteCache } from '../../transcripts/noteCache.ts';
import { parseSegments, previewFromSummary, summarizeTranscript } from '../../transcripts/previews.ts';

const PEEK_TURNS = 4;
const PEEK_CHARS = 220;
const NOTE_TEXT_CHARS = 240;
const MAX_PEOPLE = 4;

/** One line that never exceeds `most`, its ellipsis included. */
function cutTo(text: string | null, most: number): string {
  // Line breaks and runs of spaces become one space first, so the limit counts only what is shown.
  const line = (text ?? '').replace(/\s+/g, ' ').trim();
  // One place is kept for the ellipsis. A cut can fall inside a surrogate pair, as in an emoji,
  // and the regex then removes the half left at the end, along with any space before it.
  return line.length <= most ? line : `${line.slice(0, most - 1).replace(/\s*[\ud800-\udbff]?$/, '')}…`;
}

/** The first few turns of a conversation. */
export function transcriptPeek(stored: string | null): LabelReviewItem['peek'] {
  // Text that does not parse as segments is treated as one line by an unnamed other speaker. If it
  // is empty, the loop skips it and the peek is empty.
  const lines = parseSegments(stored) ?? [{ source: 'system', text: textOf(stored).trim() }];
  const turns: LabelReviewItem['peek'] = [];
  for (const line of lines) {
    const { text, speakerName, speakerIsPlaceholder } = line;
    if (!text) continue;
    const you = isYouSegment(line);
    // Null for the user, for a placeholder name and for no name. Two unnamed voices in a row
    // therefore join into one turn.
    const speaker = (!you && speakerIsPlaceholder !== true && textOf(speakerName)) || null;
    const last = turns.at(-1);
    // This is tested before the count, so the fourth turn can still grow. Reading stops only when
    // a fifth would begin, which also spares the rest of a long transcript.
    if (last?.you === you && last.speaker === speaker) last.text = cutTo(`${last.text} ${text}`, PEEK_CHARS);
    else if (turns.length === PEEK_TURNS) break;
    else turns.push({ speaker, you, text: cutTo(text, PEEK_CHARS) });
  }
  return turns;
}

function othersOn(participants: string | null, selfEmails: ReadonlySet<string>): LabelReviewItem['people'] {
  // The address is lowercased before the lookup, so `selfEmails` must hold lowercase ones. Entries
  // that are not records are dropped, and a person may be left with a name, an address or neither.
  return listOf(parseJson(participants ?? ''))
    .filter(isRecord)
    .filter(({ self, email }) => self !== true && !selfEmails.has(textOf(email).toLowerCase()))
    .map(({ displayName, email }) => ({ name: textOf(displayName) || null, email: textOf(email) || null }));
}

function previewOf(
  row: LabelSuggestionRow,
  spoken: string | null,
): Pick<LabelReviewItem, 'preview' | 'previewSource'> {
  // The written summary comes first, then what was said, then what was typed. The source is null
  // exactly when the preview is.
  const summary = previewFromSummary(row.enhanced_summary);
  if (summary) return { preview: summary, previewSource: 'summary' };
  if (spoken) return { preview: spoken, previewSource: 'transcript' };
  const typed = cutTo(row.content_head, NOTE_TEXT_CHARS);
  return typed ? { preview: typed, previewSource: 'notes' } : { preview: null, previewSource: null };
}

/** Each suggestion with all that its review shows, so that going from one to the next waits for nothing. */
export const reviewQueue = (
  rows: readonly LabelSuggestionRow[],
  cache: NoteCache,
  selfEmails: ReadonlySet<string>,
): Promise<LabelReviewItem[]> =>
  mapInTurns(rows, (row) => {
    // The row is a suggestion, so the note's own id is put under `id` for the cache.
    const note = { ...row, id: row.note_id };
    const { durationMs, startedAtMs, preview } = cache.read(note, summarizeTranscript);
    const people = othersOn(row.participants, selfEmails);
    // `peopleCount` is taken before the cut: with six others, four are listed and the count says
    // 6.
    return {
      noteId: row.note_id,
      labelId: row.label_id,
      labelName: row.label_name,
      labelColor: row.label_color,
      title: row.title ?? '',
      noteType: row.note_type,
      folderId: row.folder_id,
      spaceId: row.space_id,
      createdAt: row.created_at,
      // Answers null for a stamp that is no date
      startedAt: startedAtMs ? new Date(startedAtMs).toJSON() : null,
      durationMs,
      people: people.slice(0, MAX_PEOPLE),
      peopleCount: people.length,
      ...previewOf(row, preview),
      peek: cache.read(note, transcriptPeek),
      score: row.score,
      origin: row.reason?.origin ?? 'classifier',
      signals: row.reason?.signals ?? [],
    };
  });
