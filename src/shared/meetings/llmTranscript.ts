// A meeting's transcript and people as the plain text that a language model reads.
import type { CalendarAttendee } from '../bridge/calendarRecords.ts';
import { parseAttendeeList } from '../calendar/attendees.ts';
import type { MentionPerson } from '../notes/mentionMarkdown.ts';
import type { Translate } from '../translate.ts';
import type { TranscriptSegment } from './transcript/segmentFields.ts';
import { resolveSegmentSpeakerName } from './transcript/transcriptSegments.ts';
import { isYouSegment } from './transcript/transcriptTurns.ts';

export interface MeetingIdentity {
  selfName?: string | null;
  selfEmail?: string | null;
  participants: readonly CalendarAttendee[];
}

/** From a note's participants. The user is one of them where a calendar has invited him. */
export function meetingIdentityOf(stored: string | null | undefined): MeetingIdentity {
  const participants = parseAttendeeList(stored);
  const self = participants.find((participant) => participant.self);
  return { participants, selfName: self?.displayName ?? null, selfEmail: self?.email ?? null };
}

/** The name that the user gave each voice. */
type SpeakerMappings = Readonly<Record<string, string>>;

export function resolveLlmSpeakerLabel(
  segment: TranscriptSegment,
  mappings: SpeakerMappings,
  translate: Translate,
): string {
  if (isYouSegment(segment)) return translate('notes.speaker.you');
  const name = resolveSegmentSpeakerName(segment, mappings);
  if (name) return name;
  const index = Number.parseInt(segment.speaker?.replace('speaker_', '') ?? '', 10);
  return Number.isNaN(index)
    ? translate('notes.speaker.them')
    : translate('notes.speaker.label', { n: index + 1 });
}

export const buildLlmTranscript = (
  segments: readonly TranscriptSegment[],
  mappings: SpeakerMappings,
  translate: Translate,
): string =>
  segments
    .map((segment) => `${resolveLlmSpeakerLabel(segment, mappings, translate)}: ${segment.text}`)
    .join('\n');

const isSelfParticipant = ({ self, email }: CalendarAttendee, { selfEmail }: MeetingIdentity): boolean =>
  self || Boolean(selfEmail && email === selfEmail);

const othersOf = (identity: MeetingIdentity) =>
  identity.participants.filter((attendee) => !isSelfParticipant(attendee, identity));

function formatPerson(givenName?: string | null, givenEmail?: string | null): string {
  const name = givenName?.trim() ?? '';
  const email = givenEmail?.trim() ?? '';
  return name && email ? `${name} <${email}>` : name || email;
}

/**
 * Who took the notes and who was invited, as far as that is known. A transcript calls its speakers in the words of the
 * interface, which only this explains.
 */
export function buildMeetingContext(
  identity: MeetingIdentity,
  hasTranscript: boolean,
  translate: Translate,
): string {
  const owner = formatPerson(identity.selfName, identity.selfEmail);
  const invited = othersOf(identity)
    .map(({ displayName, email }) => formatPerson(displayName, email))
    .filter(Boolean)
    .join(', ');
  const lines = [
    hasTranscript &&
      `In the transcript "${translate('notes.speaker.you')}" is the user, who takes these notes, and "${translate('notes.speaker.them')}" the other side.`,
    owner && `The user is ${owner}.`,
    invited && `Invited participants: ${invited}.`,
  ].filter(Boolean);
  return lines.length > 0 ? ['## Meeting Context', ...lines].join('\n') : '';
}

/** Everybody who can be named around a note, once each, in the first spelling found. */
export function collectKnownPeople(
  identity: MeetingIdentity,
  mappings: SpeakerMappings,
  segments: readonly Pick<TranscriptSegment, 'speakerName'>[],
): MentionPerson[] {
  const people = new Map<string, MentionPerson>();
  function add(givenName?: string | null, email?: string | null): void {
    const name = givenName?.trim();
    if (!name || people.has(name.toLowerCase())) return;
    people.set(name.toLowerCase(), { name, email: email?.trim() || null });
  }
  add(identity.selfName, identity.selfEmail);
  for (const { displayName, email } of othersOf(identity)) add(displayName || email?.split('@')[0], email);
  for (const name of Object.values(mappings)) add(name);
  for (const { speakerName } of segments) add(speakerName);
  return [...people.values()];
}
