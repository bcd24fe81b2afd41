import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import { addressesOfKind, parseAttendeeList } from '../../../shared/calendar/attendees.ts';
import { cosineSimilarity, type Fingerprint, voiceOf } from '../../../shared/speakers/voiceVector.ts';
import type { GroupMembers } from '../../storage/speakers/calendarGroupMembers.ts';
import type { Rejections } from '../../storage/speakers/speakerCorrections.ts';

// On real calls different people score up to about 0.69 against each other, and a wrong name is worse than none.

export const CONFIRM_SIMILARITY = 0.75;
/** By this much an applied name beats the nearest other voice. */
export const CONFIRM_MARGIN = 0.08;
export const SUGGEST_SIMILARITY = 0.7;
/** Two vectors this alike are one voice. */
export const SAME_VOICE_SIMILARITY = 0.9;
/** A rival this much closer vetoes a candidate. */
export const RUNNER_UP_GAP = 0.1;
/** In floating point, 0.9 less 0.8 is just under 0.1. */
const GAP_TOLERANCE = 1e-9;

export interface NoteInvitation {
  people: ReadonlySet<string>;
  /** Mailing lists. */
  groups: ReadonlySet<string>;
  /** False where the recording ran well past its event. */
  complete?: boolean;
}

export interface CalendarVerdict {
  /** The calendar does not rule the profile out. */
  allowed: boolean;
  /** It vouches for it. */
  invited: boolean;
}

interface MatchableProfile {
  id: number;
  display_name: string;
  email: string | null;
  embedding: Fingerprint | null;
}

interface VoiceToMatch {
  speaker_id: string;
  embedding: Fingerprint | null;
}

export interface ProfileMatch {
  speakerId: string;
  profile: MatchableProfile;
  similarity: number;
  /** True: the name is applied. False: it is suggested. */
  confirmed: boolean;
}

export interface MatchOptions {
  invitation?: NoteInvitation | null;
  groupMembers?: GroupMembers | null;
  /** 0 makes every match a suggestion. */
  confirmAt?: number;
  rejections?: Rejections | null;
}

interface UsableProfile {
  profile: MatchableProfile;
  vector: Float32Array;
}

export const UNJUDGED: CalendarVerdict = { allowed: true, invited: false };

export const hasInvitation = (invitation: NoteInvitation | null | undefined): invitation is NoteInvitation =>
  !!invitation && invitation.people.size + invitation.groups.size > 0;

export function invitationOf(participants: string | null | undefined): NoteInvitation | null {
  const attendees = parseAttendeeList(participants);
  const invitation = {
    people: addressesOfKind(attendees, 'person'),
    groups: addressesOfKind(attendees, 'group'),
  };
  return hasInvitation(invitation) ? invitation : null;
}

export const applyThreshold = (confirmAt = CONFIRM_SIMILARITY): number =>
  confirmAt > 0 ? confirmAt : Number.POSITIVE_INFINITY;

function domainOf(address: string): string | null {
  const at = address.lastIndexOf('@');
  return at > 0 ? address.slice(at + 1) : null;
}

export function calendarVerdict(
  profile: Pick<MatchableProfile, 'id' | 'email'>,
  invitation?: NoteInvitation | null,
  groupMembers?: GroupMembers | null,
): CalendarVerdict {
  if (!hasInvitation(invitation) || invitation.complete === false) return UNJUDGED;
  const email = normalizeEmail(profile.email);
  const groups = [...invitation.groups];
  const isListed = email !== null && invitation.people.has(email);
  if (isListed || groups.some((group) => groupMembers?.get(group)?.has(profile.id))) {
    return { allowed: true, invited: true };
  }
  // A list can hold anyone of its organisation, but not the rest of the world.
  return {
    allowed: email === null || groups.some((group) => domainOf(group) === domainOf(email)),
    invited: false,
  };
}

/** Whether the user once corrected this voice away from the profile. */
export const isRejectedVoice = (
  voice: Float32Array,
  profileId: number,
  rejections?: Rejections | null,
): boolean =>
  (rejections?.get(profileId) ?? [])
    .map(voiceOf)
    .some(
      (other) => other?.length === voice.length && cosineSimilarity(voice, other) >= SAME_VOICE_SIMILARITY,
    );

function candidatesFor(
  { speaker_id: speakerId, embedding }: VoiceToMatch,
  profiles: readonly UsableProfile[],
  { invitation, groupMembers, confirmAt, rejections }: MatchOptions,
): ProfileMatch[] {
  const voice = voiceOf(embedding);
  if (!voice) return [];
  const scored = profiles
    .filter(
      ({ profile, vector }) =>
        vector.length === voice.length && !isRejectedVoice(voice, profile.id, rejections),
    )
    .map((usable) => ({ ...usable, similarity: cosineSimilarity(voice, usable.vector) }))
    .sort((a, b) => b.similarity - a.similarity);
  return scored.flatMap(({ profile, vector, similarity }) => {
    if (!(similarity >= SUGGEST_SIMILARITY)) return [];
    const { allowed, invited } = calendarVerdict(profile, invitation, groupMembers);
    // Also a weak profile, or one that the calendar ruled out, can show that this one is not the nearest voice.
    const rival = scored.find((other) => cosineSimilarity(vector, other.vector) < SAME_VOICE_SIMILARITY);
    const margin = similarity - (rival?.similarity ?? 0);
    const isVouched = invited || !hasInvitation(invitation);
    if (!allowed || margin <= GAP_TOLERANCE - RUNNER_UP_GAP || (!isVouched && margin < 0)) return [];
    const isStrong = similarity >= applyThreshold(confirmAt) && margin >= CONFIRM_MARGIN;
    return [{ speakerId, profile, similarity, confirmed: isStrong && isVouched }];
  });
}

/** At most one profile a voice and one voice a profile, the closest pair first. */
export function matchSpeakerProfiles(
  voices: readonly VoiceToMatch[],
  profiles: readonly MatchableProfile[],
  options: MatchOptions = {},
): ProfileMatch[] {
  const usable = profiles.flatMap((profile) => {
    const vector = voiceOf(profile.embedding);
    return vector ? [{ profile, vector }] : [];
  });
  const pairs = voices.flatMap((voice) => candidatesFor(voice, usable, options));
  const taken: ProfileMatch[] = [];
  for (const pair of pairs.sort((a, b) => b.similarity - a.similarity)) {
    const clashes = (other: ProfileMatch) =>
      other.speakerId === pair.speakerId || other.profile.id === pair.profile.id;
    if (!taken.some(clashes)) taken.push(pair);
  }
  return taken;
}
