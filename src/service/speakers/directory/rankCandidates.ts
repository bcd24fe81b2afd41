/*
 * Works out who each card of the voice directory may be and, where one answer is clear enough,
 * pre-fills it. `namingContext` gathers the saved people and the names already given;
 * `rankCandidates` then walks the cards in sorted order and collects invitees, the nearest saved
 * voice and imported names for each. The cards share one `InviteeClaims`, so an address claimed by
 * one card is no longer open to later ones in the same meetings. That makes the order of the walk
 * part of the result. The answers are written into the cards themselves.
 */
import type { VoiceCandidates, VoiceCluster } from '../../../shared/bridge/speakerRecords.ts';
import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import { mailboxOf } from '../../../shared/emailAddress.ts';
import { roundTo } from '../../../shared/roundTo.ts';
import { dot } from '../../../shared/speakers/voiceVector.ts';
import type { SpeakerProfileRow } from '../../storage/speakers/speakers.ts';
import type { DirectorySnapshot } from '../../storage/speakers/voiceDirectoryRecords.ts';
import { trimmed } from '../../storage/values.ts';
import {
  CONFIRM_MARGIN,
  SAME_VOICE_SIMILARITY,
  SUGGEST_SIMILARITY,
} from '../matching/speakerProfileMatch.ts';
import { type DirectoryCard, sortClusters } from './directoryCard.ts';
import { type AnchorItem, collectAnchors } from './directoryItems.ts';
import type { PreparedNote } from './preparedNotes.ts';
import { tally } from './tally.ts';

/** The share of a card's meetings that a pre-filled name must cover. */
export const PREFILL_COVERAGE = 0.8;
/** It must lead by one meeting in this many. */
const MEETINGS_PER_LEAD = 5;
const MAX_INVITEES = 8;
const MAX_IMPORTED_NAMES = 5;

/** What changes when the user names somebody. */
interface NamingContext {
  profiles: readonly SpeakerProfileRow[];
  anchors: readonly AnchorItem[];
  /** Who is named in each note already, by address and by name in lower case. */
  mappedByNote: ReadonlyMap<number, { emails: Set<string>; names: Set<string> }>;
}

export interface DirectoryContext extends NamingContext {
  noteById: ReadonlyMap<number, PreparedNote>;
  /** Names by address. */
  contacts: ReadonlyMap<string, string>;
  /**
   * Never offered as invitees. They are looked up with normalized addresses, so they must be
   * normalized too.
   */
  selfEmails: ReadonlySet<string>;
  /**
   * In lower case, since imported names are lowered before they are looked up here.
   */
  ownerNames: ReadonlySet<string>;
  /**
   * The least similarity at which a saved voice may be pre-filled and not just suggested.
   */
  confirmAt: number;
}

interface Counted {
  count: number;
}
type Invitee = VoiceCandidates['invitees'][number];

/**
 * Joins the saved mappings to the addresses of their profiles, so that later steps can ask by note
 * who is already named there. It depends on profiles and mappings alone, not on the transcripts.
 */
export function namingContext(
  rows: Pick<DirectorySnapshot, 'profiles' | 'mappings'>,
  dimension: number,
): NamingContext {
  const emailOf = new Map<unknown, string | null>(
    rows.profiles.map(({ id, email }) => [id, normalizeEmail(email)]),
  );
  const mappedByNote = new Map<number, { emails: Set<string>; names: Set<string> }>();
  for (const { note_id, profile_id, display_name } of rows.mappings) {
    const mapped = mappedByNote.get(note_id) ?? { emails: new Set(), names: new Set() };
    // A mapping without a profile, or one whose profile has no usable address, still adds its
    // display name.
    const email = emailOf.get(profile_id);
    if (email) mapped.emails.add(email);
    if (display_name) mapped.names.add(display_name.toLowerCase());
    mappedByNote.set(note_id, mapped);
  }
  return { profiles: rows.profiles, anchors: collectAnchors(rows, dimension), mappedByNote };
}

/**
 * Equal counts are ordered by the text, so the same input gives the same ranking.
 */
const rankCoverage = (values: readonly string[]): Array<[value: string, count: number]> =>
  [...tally(values)].sort(([a, aCount], [b, bCount]) => bCount - aCount || a.localeCompare(b));

/**
 * Expects entries ranked by falling count, as it looks at the first two alone. Of 5 meetings a
 * leader needs 4 and a lead of 1, so 4 against 3 passes. Of 10 it needs 8 and a lead of 2, so 8
 * against 7 gives null.
 */
export function clearLeader<Entry extends Counted>(
  [top, second]: readonly Entry[],
  total: number,
): Entry | null {
  if (!top || total <= 0 || top.count < PREFILL_COVERAGE * total) return null;
  return !second || top.count - second.count >= Math.ceil(total / MEETINGS_PER_LEAD) ? top : null;
}

/**
 * Finds the most similar saved voice that could be this card, and tells by `strong` whether it may
 * be pre-filled.
 */
function nearestProfile(
  card: DirectoryCard,
  { anchors, confirmAt }: DirectoryContext,
): VoiceCandidates['profile'] {
  const scored = anchors
    .map((anchor) => ({ ...anchor, score: dot(card.centroid, anchor.vector) }))
    .sort((a, b) => b.score - a.score);
  // Two things rule a person out however alike the voice is: their address is missing from the
  // card's known calendar, or they already have a voice in one of its meetings. Without an address
  // or a calendar the first test is passed.
  const nearest = scored.find(
    ({ score, email, notes }) =>
      score >= SUGGEST_SIMILARITY &&
      !(email && card.calendar && !card.calendar.has(email)) &&
      !card.members.some(({ noteId }) => notes.has(noteId)),
  );
  if (!nearest) return null;
  const { profileId, name, email, score } = nearest;
  // The rival is the best-scoring anchor that does not itself sound like the nearest one, so a
  // second profile of the same voice does not shrink the margin. Anchors ruled out above still
  // count as rivals. With no rival the margin is the whole score.
  const margin =
    score - (scored.find(({ vector }) => dot(vector, nearest.vector) < SAME_VOICE_SIMILARITY)?.score ?? 0);
  const anchored = card.anchor?.profileId === profileId;
  // Where another person joined the card, there are two names, and that is a question, not a pre-fill.
  const strong = score >= confirmAt && margin >= CONFIRM_MARGIN && (anchored || !card.anchor);
  return {
    profileId,
    name,
    email,
    similarity: roundTo(3, score),
    margin: roundTo(3, margin),
    anchored,
    strong,
  };
}

/**
 * Several members may come from one meeting, which is taken once. Notes that are not in the map
 * are left out.
 */
const notesOf = (card: DirectoryCard, { noteById }: DirectoryContext): PreparedNote[] =>
  [...new Set(card.members.map(({ noteId }) => noteId))].flatMap((noteId) => noteById.get(noteId) ?? []);

/**
 * Leaves out the user's own names and those already given to somebody in the same note, then ranks
 * the rest without regard to case.
 */
function importedNames(card: DirectoryCard, context: DirectoryContext): VoiceCandidates['macWhisper'] {
  const written = notesOf(card, context).flatMap(({ id, macWhisperNames }) => {
    const isTaken = (name: string) =>
      context.ownerNames.has(name) || context.mappedByNote.get(id)?.names.has(name);
    return [...new Set(macWhisperNames)].filter((name) => !isTaken(name.toLowerCase()));
  });
  // Counting is done in lower case, but the first spelling found is shown: "Ann" and then "ann"
  // give "Ann" with a count of 2.
  return rankCoverage(written.map((name) => name.toLowerCase())).map(([value, count]) => ({
    name: written.find((name) => name.toLowerCase() === value) ?? value,
    count,
    total: card.meetingCount,
  }));
}

/**
 * A saved person of the same name, in any case, lends their spelling, address and id. Otherwise
 * the name stands alone, with a null address and id.
 */
function importedPrefill(
  names: VoiceCandidates['macWhisper'],
  card: DirectoryCard,
  { profiles }: DirectoryContext,
) {
  const leader = clearLeader(names, card.meetingCount);
  if (!leader) return null;
  const known = profiles.find(({ display_name }) => display_name.toLowerCase() === leader.name.toLowerCase());
  return {
    name: known?.display_name ?? leader.name,
    email: normalizeEmail(known?.email),
    profileId: known?.id ?? null,
  };
}

/** Hands the invitees out to cards: one person is one speaker of a meeting. */
class InviteeClaims {
  readonly #context: DirectoryContext;
  /** For each address, the voice of the first card that it led, and the meetings of all. */
  readonly #claims = new Map<string, { voice: Float32Array; notes: Set<number> }>();

  constructor(context: DirectoryContext) {
    this.#context = context;
  }

  /**
   * Counts the addresses that are still open in the card's meetings. It has to be asked before the
   * card claims its leader, or the card would find its own invitee spent.
   */
  inviteesOf(card: DirectoryCard): Invitee[] {
    const { profiles, contacts } = this.#context;
    const open = notesOf(card, this.#context).flatMap((note) => this.#unspent(note));
    return rankCoverage(open.map(({ email }) => email))
      .slice(0, MAX_INVITEES)
      .map(([email, count]) => {
        // Of several profiles with one address the last counts. The name comes from that profile,
        // then the contacts, then the invitation, and at last from the address itself; an empty
        // name falls through to the next.
        const profile = profiles.findLast((row) => normalizeEmail(row.email) === email);
        // A display name with an @ in it is passed over, as it is an address and not a name.
        const shown = open.find((entry) => entry.email === email && entry.name && !entry.name.includes('@'));
        const name = profile?.display_name || contacts.get(email) || shown?.name || mailboxOf(email);
        return { email, name, profileId: profile?.id ?? null, count, total: card.meetingCount };
      });
  }

  /** A card that leads on an address whose voice is another one is somebody who came instead. */
  claimLeader(card: DirectoryCard, invitees: readonly Invitee[]): Invitee | null {
    const leader = clearLeader(invitees, card.meetingCount);
    if (!leader) return null;
    // The first card to claim an address sets its voice, and is then compared with itself. Later
    // cards are held against that voice and do not replace it.
    const claim = this.#claims.get(leader.email) ?? { voice: card.centroid, notes: new Set<number>() };
    const saved = this.#context.anchors.findLast(({ email }) => email === leader.email)?.vector;
    // Both the earlier claim and the saved voice must fit. On a mismatch nothing is claimed, so
    // the address stays open for the next card.
    if ([claim.voice, saved].some((voice) => voice && dot(card.centroid, voice) < SUGGEST_SIMILARITY))
      return null;
    // Every meeting of the card is marked, including those whose invitation lacks the address.
    for (const { noteId } of card.members) claim.notes.add(noteId);
    this.#claims.set(leader.email, claim);
    return leader;
  }

  /**
   * A note with an open calendar offers nobody, yet it still counts in the card's total. Such
   * notes therefore make it harder for an invitee to reach the share for a pre-fill.
   */
  #unspent({ id, calendarOpen, participants }: PreparedNote): Array<{ email: string; name: string }> {
    const { selfEmails, mappedByNote } = this.#context;
    const isSpent = (email: string) =>
      selfEmails.has(email) ||
      mappedByNote.get(id)?.emails.has(email) ||
      this.#claims.get(email)?.notes.has(id);
    return (calendarOpen ? [] : participants).flatMap((attendee) => {
      const email = normalizeEmail(attendee.email);
      return email && !isSpent(email) ? [{ email, name: trimmed(attendee.displayName) }] : [];
    });
  }
}

type Prefill = NonNullable<VoiceCluster['prefill']>;

/**
 * Copies the named fields, so that scores and counts do not travel along with the pre-fill.
 */
const prefillOf = (source: Prefill['source'], person: Omit<Prefill, 'source'> | null): Prefill | null =>
  person && { name: person.name, email: person.email, profileId: person.profileId, source };

/**
 * Fills in who each card may be. The biggest goes first: a colleague who is invited everywhere is taken by their own
 * large card, and then no longer outranks the person whom a smaller card really holds.
 */
export function rankCandidates(cards: readonly DirectoryCard[], context: DirectoryContext): void {
  const claims = new InviteeClaims(context);
  // The list is copied, so the caller's order stays as it is, while the cards in it are the same
  // objects and get filled in.
  for (const card of sortClusters([...cards])) {
    const invitees = claims.inviteesOf(card);
    // The claim is made even if a saved voice wins the pre-fill below, so the address is spent for
    // later cards either way.
    const leader = claims.claimLeader(card, invitees);
    const profile = nearestProfile(card, context);
    const macWhisper = importedNames(card, context).slice(0, MAX_IMPORTED_NAMES);
    card.candidates = { invitees, profile, macWhisper };
    // A strong voice match goes before the calendar, and the calendar before imported names. A
    // weaker match stays among the candidates only.
    card.prefill =
      prefillOf('profile', profile?.strong ? profile : null) ??
      prefillOf('invitee', leader) ??
      prefillOf('macwhisper', importedPrefill(macWhisper, card, context));
  }
}
