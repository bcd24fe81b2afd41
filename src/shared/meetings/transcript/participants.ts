import { parseJson } from '../../looseJson.ts';

type Attendee = { self?: boolean | null };

interface NoteWithParticipants {
  expected_speaker_count?: number | null;
  /** A JSON array of attendees. */
  participants?: string | null;
}

/** A note from another device can carry any number. */
export const isExplicitSpeakerCount = (count: unknown): count is number =>
  typeof count === 'number' && Number.isInteger(count) && count > 0;

/** The others, and the owner. */
function resolveParticipantExpectedSpeakerCount(participants: readonly Attendee[]): number | undefined {
  const others = participants.filter((attendee) => attendee?.self !== true).length;
  return others > 0 ? others + 1 : undefined;
}

export function resolveExpectedSpeakerCount(note?: NoteWithParticipants | null): number | undefined {
  if (isExplicitSpeakerCount(note?.expected_speaker_count)) return note.expected_speaker_count;
  const participants = parseJson(note?.participants ?? '');
  return Array.isArray(participants) ? resolveParticipantExpectedSpeakerCount(participants) : undefined;
}

/** Whether a recording begins as if the user had chosen its count. */
export const resolveInitialSpeakerCountOverride = (
  expectedCount?: number | null,
  isExplicit?: boolean | null,
): boolean => isExplicit ?? expectedCount != null;
