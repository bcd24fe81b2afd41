import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import {
  type ArchivedSession,
  type MeetingAudioMeta,
  type RecordedText,
  secondsBetween,
  timelineOrigin,
  tracksOf,
} from '../../../shared/meetings/audioMeta.ts';
import {
  isEpochStamp,
  type StoredTranscriptSegment,
} from '../../../shared/meetings/transcript/segmentFields.ts';
import { hasTranscript } from '../../../shared/notes/noteWhen.ts';
import { keepWords, type RecordedStretch } from '../alignment/keepWords.ts';
import { placeEveryLine } from '../alignment/placeLines.ts';
import { storedLines } from '../alignment/recordedNoteType.ts';
import { evaluateArchiveCoverage, extentOf } from '../archive/meetingAudioCoverage.ts';
import { mayReplaceWordsOf } from '../engines/engineRanking.ts';
import type { PassResult } from './reprocessMeeting.ts';
import type { ReprocessPlan } from './reprocessPlan.ts';

/** Plain text, which nobody's recording leaves where there are lines, counts as written by hand. */
function writtenLines({ transcript }: Pick<NoteItem, 'transcript'>): StoredTranscriptSegment[] {
  const lines = storedLines(transcript);
  const text = transcript?.trim() ?? '';
  return lines.length > 0 || !text || text === '[]' ? lines : [{ text, source: 'system', textEdited: true }];
}

/** Null for the pass that follows a recording by itself. */
export type AskedFor = ReprocessPlan['redo'] | null;

/** That one writes only over what it hears at least as well, and where there is nothing yet. */
function keptWords({ text }: ArchivedSession, model: string, asked: AskedFor): RecordedStretch['keeps'] {
  if (asked) return asked.words ? 'none' : 'all';
  return mayReplaceWordsOf(text?.by, model) ? 'edits' : 'all';
}

/** Whoever wrote down what was said knows that something is missing. */
export const hasHoles = ({ sessions }: MeetingAudioMeta): boolean =>
  sessions.some(({ text }) => text?.isWhole === false);

/** Whether some of what was said has no words yet. */
export const lacksWords = (note: Pick<NoteItem, 'transcript'>, meta: MeetingAudioMeta): boolean =>
  !hasTranscript(note) || hasHoles(meta);

/** A line is stamped by a provider, or when its text came back, so it may lie a little outside of its recording. */
const LINE_SLACK_MS = 120_000;

/** One track of a recording may begin before the other, from which its seconds count. */
const EARLY_TRACK_SECONDS = 1;

/** Of each line that no pass on this device has written anew: whether its sound is in the archive. */
function haveSound(
  { transcript }: Pick<NoteItem, 'transcript'>,
  { sessions, secondsBefore = Number.NEGATIVE_INFINITY }: MeetingAudioMeta,
  slackMs = LINE_SLACK_MS,
): boolean[] {
  const extents = sessions.flatMap((session) => tracksOf(session).map(([, track]) => extentOf(track)));
  return storedLines(transcript).flatMap(({ timestamp = 0 }) => {
    if (isEpochStamp(timestamp))
      return extents.some(([start, end]) => timestamp >= start - slackMs && timestamp <= end + slackMs);
    return timestamp < secondsBefore - EARLY_TRACK_SECONDS ? false : [];
  });
}

/** Lines of a recording that was made on another device, or whose audio never reached the archive. */
export const hasLinesWithoutAudio = (note: Pick<NoteItem, 'transcript'>, meta: MeetingAudioMeta): boolean =>
  haveSound(note, meta).includes(false);

/**
 * Somebody has corrected the lines from before the pass, as their device had not got its own yet. What another device has recorded
 * soon after lies beside the recordings here.
 */
export const wasPassUndone = (note: Pick<NoteItem, 'transcript'>, meta: MeetingAudioMeta): boolean => {
  const lines = meta.reprocessedAt ? haveSound(note, meta) : [];
  return lines.length > 0 && !lines.includes(false) && haveSound(note, meta, 0).includes(true);
};

/** What is known of a recording's words once a pass has been over them. */
export const textAfterPass = (session: ArchivedSession, model: string, asked: AskedFor): RecordedText => ({
  by: keptWords(session, model, asked) === 'all' ? (session.text?.by ?? '') : model,
  isWhole: true,
});

/** Puts the words that must stay into what a pass has made of a note. */
export async function keepNoteWords(
  note: Pick<NoteItem, 'transcript'>,
  meta: MeetingAudioMeta,
  result: PassResult,
  asked: AskedFor,
): Promise<PassResult> {
  const origin = timelineOrigin(meta);
  // There may be words whose sound is lost
  const { ok: isSoundWhole } = evaluateArchiveCoverage(meta);
  const stretches = meta.sessions.map((session): RecordedStretch => {
    const edges = tracksOf(session).flatMap(([, track]) => extentOf(track));
    return {
      start: secondsBetween(origin, Math.min(...edges)),
      end: secondsBetween(origin, Math.max(...edges)),
      keeps: isSoundWhole ? keptWords(session, result.run.model, asked) : 'all',
      hasHoles: session.text?.isWhole === false,
    };
  });
  const previous = placeEveryLine(writtenLines(note), origin);
  return { ...result, segments: await keepWords(result, previous, stretches) };
}
