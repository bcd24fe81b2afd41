// What the views keep beside a transcript. Its times are seconds from the `timelineAnchor` that is stored with them.
import type {
  MeetingAction,
  MeetingChapter,
  MeetingInsights,
  NoteItem,
  TranscriptMeta,
} from '../../bridge/noteRecords.ts';
import {
  type Fields,
  fieldsOf,
  isNumber,
  isText,
  listOf,
  parseJson,
  recordsOf,
  textOf,
} from '../../looseJson.ts';
import { anchorShiftSeconds } from './meetingTimes.ts';

/** Null removes a key. */
export type TranscriptMetaPatch = { [Field in keyof TranscriptMeta]?: TranscriptMeta[Field] | null };

const isChapter = (entry: Fields): entry is Fields & MeetingChapter =>
  isNumber(entry.start) && textOf(entry.title) !== '';

const isAction = (entry: Fields): entry is Fields & MeetingAction =>
  isNumber(entry.start) && textOf(entry.id) !== '' && textOf(entry.text) !== '' && isText(entry.owner ?? '');

const readInsights = (stored: Fields): MeetingInsights => ({
  chapters: recordsOf(stored.chapters).filter(isChapter),
  actions: recordsOf(stored.actions).filter(isAction),
  questions: listOf(stored.questions)
    .filter(isText)
    .filter((question) => question.trim()),
  transcriptHash: String(stored.transcriptHash ?? ''),
  generatedAt: String(stored.generatedAt ?? ''),
});

export function parseTranscriptMeta(stored: string | null | undefined): TranscriptMeta {
  const { insights, pins, actionsDone, timelineAnchor } = fieldsOf(parseJson(stored ?? ''));
  return {
    ...(Array.isArray(fieldsOf(insights).chapters) && { insights: readInsights(fieldsOf(insights)) }),
    ...(Array.isArray(pins) && { pins: pins.filter(isNumber) }),
    ...(Array.isArray(actionsDone) && { actionsDone: actionsDone.filter(isText) }),
    ...(isNumber(timelineAnchor) && { timelineAnchor }),
  };
}

/** The zero of a note's seconds: where its sound is not here, the device that has it has noted it. */
export const noteOrigin = (
  { transcript_meta }: Pick<NoteItem, 'transcript_meta'>,
  audioOrigin: number | null,
): number | null => audioOrigin ?? parseTranscriptMeta(transcript_meta).timelineAnchor ?? null;

export function mergeMetaPatch(meta: TranscriptMeta, patch: TranscriptMetaPatch): TranscriptMeta {
  const merged = { ...meta };
  for (const [key, value] of Object.entries(patch)) {
    if (value === null) delete merged[key];
    else if (value !== undefined) merged[key] = value;
  }
  return merged;
}

export const shiftStart = <Timed extends { start: number }>(timed: Timed, shift: number): Timed => ({
  ...timed,
  start: timed.start + shift,
});

export function shiftMetaTimes(
  { pins, insights }: TranscriptMeta,
  shift = 0,
): Pick<TranscriptMeta, 'pins' | 'insights'> {
  if (shift === 0) return { pins, insights };
  return {
    pins: pins?.map((pin) => pin + shift),
    insights: insights && {
      ...insights,
      chapters: insights.chapters.map((chapter) => shiftStart(chapter, shift)),
      actions: insights.actions.map((action) => shiftStart(action, shift)),
    },
  };
}

/**
 * What must go with a write of times that count from this anchor: the anchor, and the stored times moved onto it.
 * While none is known, the stored one stays.
 */
export function anchorPatch(meta: TranscriptMeta, anchor: number | null): TranscriptMetaPatch {
  if (anchor === null) return {};
  const shift = anchorShiftSeconds(meta.timelineAnchor, anchor);
  return { ...(shift !== 0 && shiftMetaTimes(meta, shift)), timelineAnchor: anchor };
}

/** So far a pass moves the begin of a turn that it has heard anew. */
const SAME_MOMENT_SECONDS = 5;

/**
 * The ids of the actions that are ticked off, once a model has looked for them again. It may find the same one in other
 * words, and at a turn that has moved a little.
 */
export function keepTicks(
  found: readonly MeetingAction[],
  { insights, actionsDone = [] }: TranscriptMeta,
): string[] {
  const before = insights?.actions ?? [];
  const without = (all: readonly MeetingAction[], others: readonly MeetingAction[]) =>
    all.filter(({ id }) => others.every((other) => other.id !== id));
  const [gone, added] = [without(before, found), without(found, before)];
  const again = gone.flatMap((action) => {
    if (!actionsDone.includes(action.id)) return [];
    const saidThen = ({ start }: MeetingAction) => Math.abs(start - action.start) <= SAME_MOMENT_SECONDS;
    const isAlone = [gone, added].every((actions) => actions.filter(saidThen).length === 1);
    const same = added.find(({ text }) => text === action.text) ?? (isAlone && added.find(saidThen));
    return same ? same.id : [];
  });
  return [...new Set([...actionsDone, ...again])];
}
